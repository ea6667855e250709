import { clamp } from '../../../../common/clamp.ts';
import type { SwitchName, TourScript } from './script-writer.ts';
import { holds, type Point, type TourLayout } from './tour-layout.ts';
import { buildTourScript, spokenWords, wordMs } from './tour-script.ts';

export const rippleMs = 480;

export type TourState = ReturnType<typeof tourStateAt>;
export type Tour = ReturnType<typeof makeTour>;

export function makeTour(layout: TourLayout, withBubble: boolean) {
  const script = buildTourScript(layout, withBubble);
  const { duration, chapters, paint } = script;
  const bounded = (t: number) => (Number.isFinite(t) ? clamp(t, 0, duration) : 0);
  return {
    layout,
    duration,
    chapters,
    paintPath: paint.steps,
    clamp: bounded,
    stateAt: (t: number) => tourStateAt(script, layout, bounded(t)),
  };
}

/** All that a frame shows follows from the time alone, so seeking is exact. */
function tourStateAt(script: TourScript, layout: TourLayout, t: number) {
  const { pull, paint } = script;
  const pointer = pointerAt(script, t) ?? layout.start;
  const ring = inForce(script.rings, t);
  const switchAt = (name: SwitchName) => {
    const { on = false, at = 0 } = inForce(script.switches[name] ?? [], t) ?? {};
    return { on, age: t - at };
  };
  const frozen = switchAt('frozen');
  const controls = frozen.on ? (['cell', 'close', 'mic', 'send'] as const) : (['cell', 'workspace'] as const);
  const painted = countUpTo(paint.steps, t);
  return {
    t,
    pointer,
    pressed: script.presses.some(({ at, end }) => at <= t && t < end),
    ripple: ring && t - ring.at < rippleMs ? { ...ring, age: t - ring.at } : undefined,
    frozen,
    tip: switchAt('tip'),
    listen: switchAt('listen'),
    busy: switchAt('busy'),
    sent: switchAt('sent'),
    end: switchAt('end'),
    handle: switchAt('handle'),
    out: switchAt('out'),
    hot: controls.find((control) => holds(layout[control], pointer)),
    bubble: pull && t >= pull.at ? (t < pull.end ? pointer : pull.dropped) : undefined,
    words: clamp((t - script.reveal) / wordMs, 0, spokenWords.length),
    paint: painted,
    paintTip: painted > 0 && t < paint.end ? pointer : undefined,
    caption: inForce(script.captions, t)?.text ?? '',
    chapter: Math.max(0, countUpTo(script.chapters, t) - 1),
  };
}

function pointerAt({ moves }: TourScript, t: number): Point | undefined {
  const move = inForce(moves, t);
  if (!move || t >= move.end) return move?.steps.at(-1);
  const elapsed = t - move.at;
  const index = move.steps.findIndex((step) => step.t >= elapsed);
  const [before = { ...move.from, t: 0 }, next = before] = [move.steps[index - 1], move.steps[index]];
  const share = next.t > before.t ? (elapsed - before.t) / (next.t - before.t) : 1;
  return { x: before.x + (next.x - before.x) * share, y: before.y + (next.y - before.y) * share };
}

function inForce<Entry extends { at: number }>(entries: Entry[], t: number): Entry | undefined {
  return entries[countUpTo(entries, t) - 1];
}

function countUpTo(entries: { at: number }[], t: number): number {
  let [low, high] = [0, entries.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((entries[middle]?.at ?? 0) <= t) low = middle + 1;
    else high = middle;
  }
  return low;
}
