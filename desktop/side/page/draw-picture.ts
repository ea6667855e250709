export interface DrawnPicture {
  /** Base64. */
  data: string;
  width: number;
  height: number;
}

interface Drawing {
  /** What is shown of the page, and the black boxes on it, in points of the page. */
  area: { x: number; y: number; width: number; height: number };
  boxes: number[][];
  maxEdge: number;
  quality: number;
}

/** Cuts out, covers and scales a picture of the page: the page has the tools for it, and nobody waits meanwhile. */
export async function drawPicture(base64: string, { area, boxes, maxEdge, quality }: Drawing): Promise<DrawnPicture> {
  const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
  const picture = await createImageBitmap(new Blob([bytes]));
  const [across, down] = [picture.width / innerWidth, picture.height / innerHeight];
  const scale = Math.min(1, maxEdge / Math.max(area.width, area.height));
  const [width, height] = [area.width, area.height].map((side) => Math.max(1, Math.round(side * scale))) as [
    number,
    number,
  ];
  const canvas = new OffscreenCanvas(width, height);
  const pen = canvas.getContext('2d');
  if (!pen) throw new Error('There is nothing to draw with.');
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(picture, area.x * across, area.y * down, area.width * across, area.height * down, 0, 0, width, height);
  for (const [left = 0, top = 0, right = 0, bottom = 0] of boxes) {
    const [x, y] = [Math.floor((left - area.x) * scale), Math.floor((top - area.y) * scale)];
    pen.fillRect(x, y, Math.ceil((right - area.x) * scale) - x, Math.ceil((bottom - area.y) * scale) - y);
  }
  const drawn = new Uint8Array(await (await canvas.convertToBlob({ type: 'image/jpeg', quality })).arrayBuffer());
  let letters = '';
  for (let at = 0; at < drawn.length; at += 8192) letters += String.fromCharCode(...drawn.subarray(at, at + 8192));
  return { data: btoa(letters), width, height };
}
