/** The published types bring those of the server's runtime into every file of the client. */
declare module 'qrcode/lib/browser.js' {
  const generator: {
    /** Fails when the text is too long for a code. */
    toCanvas(
      canvas: HTMLCanvasElement,
      text: string,
      options: { width: number; margin: number },
    ): Promise<void>
    /** Calls back before it returns. */
    toDataURL(
      text: string,
      options: { scale: number },
      callback: (error: Error | null, address?: string) => void,
    ): void
  }
  export default generator
}
