import type { LookFrame } from '../../../../common/methods/calls.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { effectiveSecurity } from '../../../../common/security/effective-security.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { base64Of } from '../../data/files/base64.ts';
import { uploadAttachment } from '../../data/files/upload-file.ts';
import { settingsValue } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { framePicture, grabFrame, jpegOf, releaseGrabber, signatureOf } from './grab-frame.ts';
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
