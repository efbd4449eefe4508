/** Stands for "leave this step out". */
export const OFF = -1000

/**
 * Passes each corner on unchanged, as it already lies in clip space, where both axes run from −1
 * to 1. The attribute's name `c` is looked up by the surface, so both must change together. No
 * picture coordinates are handed on: the fragment shader works out its place from `gl_FragCoord`,
 * which counts from the bottom, while the textures are loaded with their top row first. Hence its
 * `1.0 -` for the height: in a picture 240 high, the lowest row has its centre at 0.5 and reads
 * the texture at 1 − 0.5 / 240, about 0.998, near its end.
 */
export const vertex_shader = `
attribute vec2 c;
void main() { gl_Position = vec4(c, 0.0, 1.0); }
`

/**
 * Makes one pixel of the picture. In medium precision, which tablets may store in 16 bits, grey pixels would divide by
 * zero and the dots of the screen would lose their places.
 */
export const fragment_shader = `
#ifdef GL_FRAGMENT_PRECISION_HIGH
precision highp float;
#else
precision mediump float;
#endif

uniform sampler2D videoTex;
uniform sampler2D replacementImage;
uniform float texWidth;
uniform float texHeight;
uniform float zoom;
uniform int flipHorizontally;
uniform int flipVertically;
uniform int chromaKeyMode;
uniform vec3 keyColor;
uniform vec3 replacementColor;
uniform float similarity;
uniform float smoothness;
uniform float spill;
uniform float lumaWeight;
uniform float brightness;
uniform float contrast;
uniform float hue;
uniform float saturation;
uniform float lightness;
uniform float dotscreen;

const float OFF = ${OFF}.0;
const float EPSILON = 1e-11;
const float PI = 3.1415926538;

float luma(vec3 c) { return dot(c, vec3(0.2126, 0.7152, 0.0722)); }

vec2 chroma(vec3 c) {
  return vec2(dot(c, vec3(-0.169, -0.331, 0.5)), dot(c, vec3(0.5, -0.419, -0.081))) + 0.5;
}

vec4 withoutKeyColor(vec3 c, vec2 place) {
  float difference = distance(chroma(c), chroma(keyColor)) + abs(luma(c) - luma(keyColor)) * lumaWeight;
  float beyond = difference - similarity;
  float coverage = pow(clamp(beyond / smoothness, 0.0, 1.0), 1.5);
  // Close to the key colour, the rest of it would show as a coloured rim.
  vec3 cleaned = mix(vec3(clamp(luma(c), 0.0, 1.0)), c, pow(clamp(beyond / spill, 0.0, 1.0), 1.5));
  vec4 replacement = chromaKeyMode == 1 ? texture2D(replacementImage, place) : vec4(replacementColor, 1.0);
  return mix(vec4(cleaned, 1.0), replacement, 1.0 - coverage);
}

vec3 toHSL(vec3 c) {
  float most = max(c.r, max(c.g, c.b));
  float range = most - min(c.r, min(c.g, c.b));
  // Never a sum: some devices take the 1 first, and white divides by zero.
  float turn = max(6.0 * range, EPSILON);
  float h;
  if (most == c.r) {
    h = (c.g - c.b) / turn;
    if (h < 0.0) h += 1.0;
  } else if (most == c.g) h = 1.0 / 3.0 + (c.b - c.r) / turn;
  else h = 2.0 / 3.0 + (c.r - c.g) / turn;
  float l = most - range * 0.5;
  return vec3(h, range / max(1.0 - abs(2.0 * l - 1.0), EPSILON), l);
}

vec3 toRGB(vec3 hsl) {
  float h = 6.0 * hsl.x;
  vec3 pure = clamp(vec3(abs(h - 3.0) - 1.0, 2.0 - abs(h - 2.0), 2.0 - abs(h - 4.0)), 0.0, 1.0);
  return (pure - 0.5) * (1.0 - abs(2.0 * hsl.z - 1.0)) * hsl.y + hsl.z;
}

vec3 recoloured(vec3 c) {
  vec3 hsl = toHSL(c);
  // Pixels that are nearly grey or black have no colour to change.
  float part = hsl.x >= 0.0 && hsl.x <= 1.0
    ? smoothstep(0.0, 0.08333, hsl.y) * smoothstep(0.0, 0.08333, hsl.z)
    : 0.0;
  if (hue != OFF) {
    hsl.x += hue * part;
    if (hsl.x > 1.0) hsl.x = mod(hsl.x, 1.0);
    else if (hsl.x < 0.0) hsl.x += 1.0;
  }
  if (saturation != OFF) hsl.y = clamp(hsl.y + saturation * part, 0.0, 1.0);
  if (lightness != OFF) {
    hsl.z = clamp(mix(hsl.z, 1.0, max(0.0, lightness)), 0.0, 1.0);
    hsl.z = clamp(mix(hsl.z, 0.0, abs(min(0.0, lightness))), 0.0, 1.0);
  }
  return toRGB(hsl);
}

float dots(vec2 place) {
  vec2 pixel = place * vec2(texWidth, texHeight) - 0.5;
  float angle = PI / 8.0;
  float u = (pixel.x * cos(angle) - pixel.y * sin(angle)) * PI / dotscreen;
  float v = (pixel.x * sin(angle) + pixel.y * cos(angle)) * PI / dotscreen;
  return 4.0 * sin(u) * sin(v);
}

void main() {
  vec2 place = vec2(gl_FragCoord.x / texWidth, 1.0 - gl_FragCoord.y / texHeight);
  if (flipVertically == 1) place.y = 1.0 - place.y;
  if (flipHorizontally == 1) place.x = 1.0 - place.x;
  place = (place - 0.5) / zoom + 0.5;
  if (place.x < 0.0 || place.x > 1.0 || place.y < 0.0 || place.y > 1.0) {
    gl_FragColor = vec4(0.0, 0.0, 0.0, 1.0);
    return;
  }
  vec4 c = vec4(texture2D(videoTex, place).rgb, 1.0);
  if (chromaKeyMode != ${OFF}) c = withoutKeyColor(c.rgb, place);
  if (brightness != OFF) c = vec4(mix(c.rgb, vec3(1.0), brightness - 1.0), 1.0);
  if (contrast != OFF) c = vec4((c.rgb - 0.5) * contrast + 0.5, 1.0);
  if (hue != OFF || saturation != OFF || lightness != OFF) c.rgb = recoloured(c.rgb);
  if (dotscreen != OFF) c.rgb = vec3((c.r + c.g + c.b) / 3.0 * 10.0 - 5.0 + dots(place));
  gl_FragColor = c;
}
`
