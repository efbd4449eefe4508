/** Takes a picture of a page as a browser shows it. */
export async function captureScreenshot({ url }: { url: string; full_path_to_thumb: string }): Promise<void> {
  throw new Error(`Pages can't be captured yet: ${url}`)
}
