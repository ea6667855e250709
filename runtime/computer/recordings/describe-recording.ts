import { countOf, firstChars } from '../../../common/text/cut-text.ts';
import type { Edges, StoredRecording } from './recording.ts';
import { labelsReadable, orientation } from './screen-layout.ts';

/** What agents read of a recording: where it belongs and what stands there, never what is pressed. */
export function recordingDescription(given: string, recording: StoredRecording, deviceName: string): string {
  const { surface, model, app, locked, screen, changes } = recording;
  const size = `${screen.w}×${screen.h}`;
  const place = locked ? 'the lock screen' : `app ${app}`;
  const phone = `phone.enter_input on ${deviceName}${model ? ` (${model})` : ''}, ${place}, ${size} ${orientation(screen)}`;
  const target =
    surface === 'android' ? phone : `computer.enter_input on ${deviceName}, a window of ${app}, ${size} window`;
  const after = changes
    ? 'At record time the screen changed afterwards (unlocked or moved on); a replay after which the same screen still shows counts as failed.'
    : 'At record time the screen stayed the same afterwards (a drawing or a step before a confirm button).';
  const checks =
    'Replay checks this layout first and touches nothing if it moved, a pressed element is gone, or the labels changed; one try per call.';
  const unlabelled = labelsReadable(recording)
    ? ''
    : ' The pressed keys had no readable labels, so a keypad that shuffles its keys cannot be detected. If this app shuffles its keys, do not replay it.';
  const layout = layoutDescription(recording.fingerprint);
  const text = `Tamsel: an input recording for ${target}. ${layout} ${after} ${checks}${unlabelled}`;
  return firstChars(`${given.trim()}\n\n${text}`, 4000);
}

export function layoutDescription(boxes: readonly Edges[]): string {
  if (boxes.length === 0) {
    return 'The layout was not readable at record time, so a replay checks only the app and the screen size.';
  }
  const percent = (value: number) => Math.round(value * 100);
  const edge = (index: 0 | 1 | 2 | 3) => boxes.map((box) => box[index]);
  const across = `${percent(Math.min(...edge(0)))}–${percent(Math.max(...edge(2)))} % across`;
  const down = `${percent(Math.min(...edge(1)))}–${percent(Math.max(...edge(3)))} % down`;
  return `${countOf(boxes.length, 'clickable area')} at record time, within ${across} and ${down}${gridOf(boxes)}.`;
}

/** A keypad stands out by its many equal keys. */
function gridOf(boxes: readonly Edges[]): string {
  const step = (value: number) => Math.round(value * 50);
  const sizeOf = ([left, top, right, bottom]: Edges) => `${step(right - left)} ${step(bottom - top)}`;
  const bySize = [...new Set(boxes.map(sizeOf))].map((size) => boxes.filter((box) => sizeOf(box) === size));
  const largest = bySize.reduce((most, group) => (group.length > most.length ? group : most), []);
  const columns = distinctPlaces(largest.map(([left, , right]) => (left + right) / 2));
  const rows = distinctPlaces(largest.map(([, top, , bottom]) => (top + bottom) / 2));
  const isGrid = largest.length >= 4 && columns > 1 && rows > 1 && columns * rows >= largest.length;
  return isGrid ? `; ${largest.length} of them the same size, in ${columns} columns × ${rows} rows` : '';
}

function distinctPlaces(centres: number[]): number {
  const sorted = centres.toSorted((one, other) => one - other);
  return sorted.filter((centre, index) => index === 0 || centre - (sorted[index - 1] ?? 0) >= 0.02).length;
}
