/*
 * Shows an STL or OBJ model with three.js and lets the person orbit around it. There is no render
 * loop: a picture is drawn when the controls report a change, when the frame changes size, and
 * once the model has been placed. Loading runs on its own, so the caller gets dispose at once and
 * can use it before the model arrives.
 */
import {
  AmbientLight,
  Box3,
  DirectionalLight,
  Mesh,
  MeshStandardMaterial,
  PerspectiveCamera,
  Scene,
  Vector3,
  WebGLRenderer,
  type Object3D,
} from 'three'
import { OrbitControls } from 'three/examples/jsm/controls/OrbitControls.js'
import { OBJLoader } from 'three/examples/jsm/loaders/OBJLoader.js'
import { STLLoader } from 'three/examples/jsm/loaders/STLLoader.js'

const turned = [Math.PI / 18, -Math.PI / 10, 0] as const
const background = { colour: '#f5f8ff', opacity: 0.5 }

/** What a light of 1 was before the renderer counted in physical units. */
const FULL = Math.PI

/** Draws a model into a frame, always in the same light, until it is disposed of. */
export function showModel({ frame, src, is_obj }: { frame: HTMLElement; src: string; is_obj: boolean }) {
  const renderer = new WebGLRenderer({ antialias: true, alpha: true })
  renderer.setClearColor(background.colour, background.opacity)
  frame.append(renderer.domElement)

  const scene = new Scene().add(new AmbientLight('#ffffff', 0.42 * FULL))
  addLight('#ffffff', 0.78, [1.2, 1.4, 1.1])
  addLight('#dde6ff', 0.28, [-1.1, 0.3, 0.5])

  const camera = new PerspectiveCamera(45, 1, 0.1, 1000)
  const controls = new OrbitControls(camera, renderer.domElement)
  controls.addEventListener('change', draw)

  let is_gone = false
  const size_watch = new ResizeObserver(fitFrame)
  size_watch.observe(frame)

  const drawn = load().then((model) => {
    // The load isn't cancelled by dispose, so a model that arrives late is dropped here instead of
    // being drawn with a released renderer.
    if (is_gone) return
    model.rotation.set(...turned)
    scene.add(model)
    placeInView(model)
  })

  async function load(): Promise<Object3D> {
    const material = new MeshStandardMaterial()
    if (!is_obj) return new Mesh(await new STLLoader().loadAsync(src), material)
    const model = await new OBJLoader().loadAsync(src)
    model.traverse((part) => {
      if (part instanceof Mesh) part.material = material
    })
    return model
  }

  function addLight(colour: string, strength: number, place: [number, number, number]) {
    const light = new DirectionalLight(colour, strength * FULL)
    light.position.set(...place)
    scene.add(light)
  }

  /** Far enough away that the whole model shows, whichever side of the frame is the shorter. */
  function placeInView(model: Object3D) {
    // The model is already turned; measuring it vertex by vertex gives a tighter box than turning
    // the box of each part.
    const box = new Box3().setFromObject(model, true)
    // Brings the centre to the origin, the point that the controls orbit around.
    model.position.sub(box.getCenter(new Vector3()))
    const { x, y, z } = box.getSize(new Vector3())
    // A wide model is measured by the height its width needs: 4 by 1 in a frame of aspect 2 gives
    // max(1, 4 / 2) = 2. A model without extent counts as 1, which keeps the distance above zero.
    const height = Math.max(y, x / camera.aspect) || 1
    const half_angle = ((camera.fov / 2) * Math.PI) / 180
    // With height 2 and depth 1 this is 1.2 / tan(22.5°) + 0.5, about 3.4; half the depth is added
    // because the front lies nearer than the centre.
    const distance = (1.2 * height) / 2 / Math.tan(half_angle) + z / 2
    camera.position.z = distance
    camera.near = distance / 100
    camera.far = distance * 100
    // The new near and far planes take effect only through updateProjectionMatrix, which this
    // calls before it draws.
    fitFrame()
  }

  function fitFrame() {
    const { clientWidth: width, clientHeight: height } = frame
    // A hidden frame measures 0, which would make the aspect useless; the observer calls again
    // once it has a size.
    if (!width || !height) return
    renderer.setPixelRatio(window.devicePixelRatio)
    renderer.setSize(width, height)
    camera.aspect = width / height
    camera.updateProjectionMatrix()
    draw()
  }

  function draw() {
    renderer.render(scene, camera)
  }

  return {
    /** Fails when the model can't be read. */
    drawn,
    dispose() {
      is_gone = true
      size_watch.disconnect()
      controls.dispose()
      // Three.js keeps geometries and materials on the graphics card until each is disposed of;
      // disposing of the renderer alone doesn't free them.
      scene.traverse((part) => {
        if (!(part instanceof Mesh)) return
        part.geometry.dispose()
        part.material.dispose()
      })
      renderer.dispose()
      // Browsers bear only a few drawing contexts at once.
      renderer.forceContextLoss()
      renderer.domElement.remove()
    },
  }
}
