import type { LookFrame } from '../../../../common/methods/calls.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { effectiveSecurity } from '../../../../common/security/effective-security.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { base64Of } from '../../data/files/base64.ts';
import { uploadAttachment } from '../../data/files/upload-file.ts';
import { settingsValue } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { cutOut, type Region, type SharedView, sharedView } from './shared-view.ts';

/** Of 256 greys, on average over the picture. */
const leastChange = 6;
const qualities = [0.8, 0.5] as const;
const longestLook = 1_200_000;
const mostLooks = 5;

/** Of the picture that went with a line last. */
let lastSignature: number[] | undefined;

sharedView.subscribe((view) => {
  lastSignature = undefined;
  if (!view) releaseGrabber();
});

/** The picture for the line that was just spoken; none when it shows what the last one showed. */
export async function shownFrames(conversationId: string): Promise<Attachment[]> {
  const view = sharedView.peek();
  if (view?.conversationId !== conversationId) return [];
  const region = cutOut.peek();
  const { frame } = await frameForAgents(view, region);
  if (!frame || sharedView.peek() !== view) return [];
  const signature = region ? undefined : signatureOf(frame);
  if (signature && lastSignature && changeBetween(lastSignature, signature) < leastChange) return [];
  const name = region ? 'Cut-out.jpg' : view.kind === 'camera' ? 'Camera.jpg' : 'Screen.jpg';
  const picture = await jpegOf(frame, qualities[0]);
  const attachment = picture && (await uploadAttachment(picture, name, { conversationId }).catch(() => undefined));
  if (!attachment) return [];
  if (sharedView.peek() === view) lastSignature = signature;
  // Another part may have been marked meanwhile.
  if (region && cutOut.peek() === region) cutOut.value = undefined;
  return [attachment];
}

const longestSide = 1280;
const firstFrameMs = 300;

let player: HTMLVideoElement | undefined;

/** The picture that the stream shows now; nothing before its first. */
async function grabFrame(stream: MediaStream, region?: Region): Promise<HTMLCanvasElement | undefined> {
  const video = playerOf(stream);
  if (!video.videoWidth) await waitAtMost(firstFrameMs, new Promise((shown) => (video.onloadeddata = shown)));
  const { videoWidth: width, videoHeight: height } = video;
  if (!width || !height || video.srcObject !== stream) return undefined;
  return cutFrom(video, { width, height }, region);
}

async function framePicture(dataUrl: string, region?: Region): Promise<HTMLCanvasElement> {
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

function releaseGrabber(): void {
  if (player) player.srcObject = null;
}

/** What tells pictures apart: the greys of a tiny copy. */
function signatureOf(frame: HTMLCanvasElement): number[] {
  const side = 16;
  const copy = draw(frame, [0, 0, frame.width, frame.height], side, side);
  const { data = [] } = copy.getContext('2d')?.getImageData(0, 0, side, side) ?? {};
  return Array.from({ length: side * side }, (_, pixel) => {
    const [red = 0, green = 0, blue = 0] = data.slice(4 * pixel, 4 * pixel + 3);
    return Math.round(0.299 * red + 0.587 * green + 0.114 * blue);
  });
}

function jpegOf(frame: HTMLCanvasElement, quality: number): Promise<Blob | null> {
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

/** What the agent of a call sees when it asks to look. */
export async function lookFrames(conversationId: string, count: number): Promise<LookFrame[]> {
  const view = sharedView.peek();
  if (view?.conversationId !== conversationId) return [];
  const frames: LookFrame[] = [];
  for (let at = 0; at < Math.min(count, mostLooks); at++) {
    if (at > 0) await new Promise((resolve) => setTimeout(resolve, secondMs));
    if (sharedView.peek() !== view) break;
    const region = cutOut.peek();
    const { frame, closed } = await frameForAgents(view, region);
    const dataBase64 = frame && (await smallEnough(frame));
    if (!dataBase64 || sharedView.peek() !== view) continue;
    const { width, height } = frame;
    frames.push({
      mime: 'image/jpeg',
      dataBase64,
      width,
      height,
      at: Date.now(),
      ...(region && { cut: true }),
      closed,
    });
  }
  return frames;
}

async function smallEnough(frame: HTMLCanvasElement): Promise<string | undefined> {
  for (const quality of qualities) {
    const picture = await jpegOf(frame, quality);
    const text = picture && (await base64Of(picture));
    if (text && text.length <= longestLook) return text;
  }
  return undefined;
}

function changeBetween(before: readonly number[], now: readonly number[]): number {
  return now.reduce((sum, grey, at) => sum + Math.abs(grey - (before[at] ?? 0)), 0) / now.length;
}

interface AgentsFrame {
  frame?: HTMLCanvasElement;
  /** The programs whose windows are black in it. */
  closed?: string[];
}

/**
 * What agents get of that which the person shows. The app's window always shares the main screen, of which they get the same
 * picture in Secure mode as by their own tools; none where what is closed to them cannot be covered. In a browser, the person
 * picks what they share.
 */
async function frameForAgents({ kind, stream }: SharedView, region?: Region): Promise<AgentsFrame> {
  const settings = settingsValue.peek();
  const isOpen = settings !== null && effectiveSecurity(settings).mode !== 'secure';
  if (kind !== 'screen' || !isPcWindow || isOpen) return { frame: await grabFrame(stream, region) };
  const picture = await rpc.call('computer.preview', { forAgents: true }).catch(() => undefined);
  return picture ? { frame: await framePicture(picture.dataUrl, region), closed: picture.closed } : {};
}
