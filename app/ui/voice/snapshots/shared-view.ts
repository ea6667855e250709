import { signal } from '@preact/signals';
import { clamp } from '../../../../common/clamp.ts';
import { toastError } from '../../controls/notices/toasts.ts';
import { armMedia } from '../devices/arm-media.ts';
import { captureErrorText } from '../devices/capture-error-text.ts';
import { stopTracks } from '../devices/open-recording-stream.ts';

export type ViewKind = 'camera' | 'screen';

export interface SharedView {
  kind: ViewKind;
  conversationId: string;
  stream: MediaStream;
}

/** In fractions of the frame. */
export interface Region {
  x: number;
  y: number;
  w: number;
  h: number;
}

const smallestSide = 0.03;

/** What this window shows the agents of one chat. */
export const sharedView = signal<SharedView | undefined>(undefined);
/** The part that the person marked for the next line. */
export const cutOut = signal<Region | undefined>(undefined);

/** The person is being asked for it, or the device starts. */
let opening: Omit<SharedView, 'stream'> | undefined;

export function canShare(kind: ViewKind): boolean {
  const devices = navigator.mediaDevices as Partial<MediaDevices> | undefined;
  if (kind === 'camera') return devices?.getUserMedia !== undefined;
  return !/Android|iPhone|iPad|iPod/.test(navigator.userAgent) && devices?.getDisplayMedia !== undefined;
}

/** Shows it, or ends it when it is what is shown. */
export async function toggleShare(conversationId: string, kind: ViewKind): Promise<void> {
  const before = sharedView.peek() ?? opening;
  stopShare();
  if (before?.kind === kind && before.conversationId === conversationId) return;
  const wanted = { kind, conversationId };
  opening = wanted;
  try {
    await armMedia(['video']);
    const stream = await openView(kind);
    if (opening === wanted) show({ ...wanted, stream });
    else stopTracks(stream);
  } catch (error) {
    const title = kind === 'camera' ? 'Camera not shared' : 'Screen not shared';
    if (opening === wanted) toastError(captureErrorText(error), title);
  } finally {
    if (opening === wanted) opening = undefined;
  }
}

/** With a chat, only what is shown there. */
export function stopShare(conversationId?: string): void {
  if (!conversationId || opening?.conversationId === conversationId) opening = undefined;
  const view = sharedView.peek();
  if (!view || (conversationId && view.conversationId !== conversationId)) return;
  stopTracks(view.stream);
  sharedView.value = undefined;
  cutOut.value = undefined;
}

/** The region between two points; none when it is too small to be meant. */
export function cutOutRegion(from: { x: number; y: number }, to: { x: number; y: number }): Region | undefined {
  const [left, right] = [from.x, to.x].map((x) => clamp(x, 0, 1)).sort((a, b) => a - b) as [number, number];
  const [top, bottom] = [from.y, to.y].map((y) => clamp(y, 0, 1)).sort((a, b) => a - b) as [number, number];
  const region = { x: left, y: top, w: right - left, h: bottom - top };
  return region.w < smallestSide || region.h < smallestSide ? undefined : region;
}

function openView(kind: ViewKind): Promise<MediaStream> {
  const size = { width: { ideal: 1280 }, height: { ideal: 720 } };
  return kind === 'camera'
    ? navigator.mediaDevices.getUserMedia({ video: size, audio: false })
    : navigator.mediaDevices.getDisplayMedia({ video: true, audio: false });
}

function show(view: SharedView): void {
  sharedView.value = view;
  // The person may end it in the browser's own bar.
  view.stream.getVideoTracks()[0]?.addEventListener('ended', () => sharedView.peek() === view && stopShare());
}
