import type { PointerPoint, PointerTarget } from '../../common/records/pointer.ts';
import { brief } from '../../common/text/cut-text.ts';

const restingMs = 2000;

/** For an agent: what the others do on a surface, a line for each. */
export function pointerLines(points: readonly PointerPoint[], actorId: string, now: number): string {
  return points
    .filter((point) => point.actor.id !== actorId && isCurrent(point, now))
    .map((point) => pointerLine(point, now - point.at))
    .join('\n');
}

/** A person who rests is still there; an agent's pointer says little after a while. */
export function isCurrent({ actor, at }: PointerPoint, now: number): boolean {
  return now - at < (actor.kind === 'person' ? 300_000 : 15_000);
}

function pointerLine({ actor, x, y, target, action = 'move' }: PointerPoint, age: number): string {
  const who = `${brief(actor.name, 80)} (${actor.kind})`;
  const named = target && targetText(target);
  const place = `${Math.round(x)},${Math.round(y)}`;
  const isBusy = action === 'click' || action === 'type';
  if (actor.kind === 'person' && (action === 'move' || (age >= restingMs && !isBusy))) {
    return age >= restingMs
      ? `${who} rests ${named ? `on ${named}` : `at ${place}`}, last move ${agoText(age)}`
      : `${who} is moving ${named ? `over ${named}` : `at ${place}`}`;
  }
  const verbs: Record<string, string> = {
    click: 'clicked',
    type: actor.kind === 'person' ? 'typed' : 'is typing',
    scroll: 'is scrolling',
  };
  return `${who} ${verbs[action] ?? 'is pointing'} at ${named || place}, ${agoText(age)}`;
}

function targetText({ role, name, ref }: PointerTarget): string {
  if (!role && !name) return '';
  const named = name ? ` "${brief(name, 60)}"` : '';
  return `${role || 'element'}${named}${ref ? ` [ref=${ref}]` : ''}`;
}

function agoText(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000));
  if (seconds < 2) return 'just now';
  return seconds < 90 ? `${seconds} s ago` : `${Math.round(seconds / 60)} min ago`;
}
