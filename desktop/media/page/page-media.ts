/** Far behind the end of anything, so that the engine finds the end. */
export const pastTheEnd = 1e101;

/** Resolves with the first of these events; an error of the element rejects. */
export function eventOf(element: HTMLMediaElement, ...names: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const heard = new AbortController();
    const on = (name: string, then: () => void) => {
      const listener = () => {
        heard.abort();
        then();
      };
      element.addEventListener(name, listener, { signal: heard.signal });
    };
    for (const name of names) on(name, resolve);
    on('error', () => reject(element.error ?? new Error('The file cannot be played.')));
  });
}

/** Gives the engine's decoder free. */
export function release(element: HTMLMediaElement): void {
  element.removeAttribute('src');
  element.load();
  element.remove();
}

export function pause(ms: number, ended?: Promise<void>): Promise<void> {
  return new Promise((resolve) => {
    setTimeout(resolve, ms);
    void ended?.then(resolve);
  });
}

export function drawingSurface(width: number, height: number, options?: CanvasRenderingContext2DSettings) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d', options);
  if (!context) throw new Error('There is nothing to draw on.');
  return { canvas, context };
}

export async function encode(canvas: HTMLCanvasElement, type: string, quality: number): Promise<Blob> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality));
  if (!blob) throw new Error('The picture was not encoded.');
  return blob;
}
