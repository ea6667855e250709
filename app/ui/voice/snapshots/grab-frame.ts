import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import type { Region } from './shared-view.ts';

const longestSide = 1280;
const firstFrameMs = 300;

let player: HTMLVideoElement | undefined;

/** The picture that the stream shows now; nothing before its first. */
export async function grabFrame(stream: MediaStream, region?: Region): Promise<HTMLCanvasElement | undefined> {
  const video = playerOf(stream);
  if (!video.videoWidth) await waitAtMost(firstFrameMs, new Promise((shown) => (video.onloadeddata = shown)));
  const { videoWidth: width, videoHeight: height } = video;
  if (!width || !height || video.srcObject !== stream) return undefined;
  return cutFrom(video, { width, height }, region);
}

export async function framePicture(dataUrl: string, region?: Region): Promise<HTMLCanvasElement> {
  const picture = Object.assign(new Image(), { src: dataUrl });
  await picture.decode();
  return cutFrom(picture, { width: picture.naturalWidth, height: picture.naturalHeight }, region);
}

function cutFrom(
  source: CanvasImageSource,
  { width, height }: { width: number; height: number },
  region: Region | undefined,
): HTMLCanvasElement {
  const cut = region ?? { x: 0, y: 0, w: 1, h: 1 };
  const [x, y] = [Math.round(cut.x * width), Math.round(cut.y * height)];
  const [w, h] = [Math.max(1, Math.round(cut.w * width)), Math.max(1, Math.round(cut.h * height))];
  const scale = Math.min(1, longestSide / Math.max(w, h));
  return draw(source, [x, y, w, h], Math.max(1, Math.round(w * scale)), Math.max(1, Math.round(h * scale)));
}

export function releaseGrabber(): void {
  if (player) player.srcObject = null;
}

/** What tells pictures apart: the greys of a tiny copy. */
export function signatureOf(frame: HTMLCanvasElement): number[] {
  const side = 16;
  const copy = draw(frame, [0, 0, frame.width, frame.height], side, side);
  const { data = [] } = copy.getContext('2d')?.getImageData(0, 0, side, side) ?? {};
  return Array.from({ length: side * side }, (_, pixel) => {
    const [red = 0, green = 0, blue = 0] = data.slice(4 * pixel, 4 * pixel + 3);
    return Math.round(0.299 * red + 0.587 * green + 0.114 * blue);
  });
}

export function jpegOf(frame: HTMLCanvasElement, quality: number): Promise<Blob | null> {
  return new Promise((resolve) => frame.toBlob(resolve, 'image/jpeg', quality));
}

function playerOf(stream: MediaStream): HTMLVideoElement {
  player ??= Object.assign(document.createElement('video'), { muted: true, playsInline: true });
  if (player.srcObject !== stream) {
    player.srcObject = stream;
    player.play().catch(() => {});
  }
  return player;
}

function draw(
  source: CanvasImageSource,
  part: [x: number, y: number, w: number, h: number],
  width: number,
  height: number,
): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  canvas.getContext('2d')?.drawImage(source, ...part, 0, 0, width, height);
  return canvas;
}
