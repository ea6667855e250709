import { samplePath } from '../../common/pointer/plan-motion.ts';
import { parseSurface } from '../../common/pointer/surface.ts';
import type { PointerPoint, PointerTarget } from '../../common/records/pointer.ts';
import { brief } from '../../common/text/cut-text.ts';
import type { Services } from '../services.ts';

const mostSurfaces = 200;
const mostActors = 500;
const mostPathPoints = 40;
const shownMs = 15_000;
const gapMs = 100;
const restingMs = 2000;

interface SurfacePoints {
  byActor: Map<string, PointerPoint>;
  announcedAt: number;
  timer?: NodeJS.Timeout;
}

/** Where people and agents point on what they share. */
export class Pointers {
  readonly #surfaces = new Map<string, SurfacePoints>();
  readonly #keptAt = new Map<string, number>();

  constructor(private readonly services: Pick<Services, 'bus' | 'clock'>) {}

  /** Takes a point, with the time now unless it has its own. */
  point(given: Omit<PointerPoint, 'at'> & { at?: number }): void {
    const { surface, actor, path } = given;
    if (!surface || !actor.id) return;
    const points = this.#surfaces.get(surface) ?? this.#newSurface(surface);
    points.byActor.set(actor.id, {
      ...given,
      ...(path && { path: samplePath(path, mostPathPoints) }),
      at: given.at ?? this.services.clock.now(),
    });
    this.#announce(surface, points);
  }

  /** The same for somebody whose page reports every move; false when it came too soon after the last one. */
  pointOften(point: Omit<PointerPoint, 'at'>): boolean {
    const now = this.services.clock.now();
    const { id } = point.actor;
    const since = now - (this.#keptAt.get(id) ?? -Infinity);
    if (since >= 0 && since < gapMs) return false;
    this.#keptAt.delete(id);
    this.#keptAt.set(id, now);
    const [oldest] = this.#keptAt.keys();
    if (this.#keptAt.size > mostActors && oldest !== undefined) this.#keptAt.delete(oldest);
    this.point(point);
    return true;
  }

  /** A person has given the agent's browser back: where they clicked in it is not for the agent. */
  forgetPeople(agentId: string): void {
    for (const [name, { byActor }] of this.#surfaces) {
      if (parseSurface(name)?.kind !== 'agent' || parseSurface(name)?.id !== agentId) continue;
      for (const [id, { actor }] of byActor) if (actor.kind === 'person') byActor.delete(id);
      if (byActor.size === 0) this.#drop(name);
    }
  }

  on(surface: string): PointerPoint[] {
    const now = this.services.clock.now();
    return this.#pointsOf(surface).filter(({ at }) => Math.abs(now - at) < shownMs);
  }

  /** For an agent: what the others do there; empty when nobody does. */
  line(surface: string, actorId: string): string {
    return pointerLines(this.#pointsOf(surface), actorId, this.services.clock.now());
  }

  stop(): void {
    for (const { timer } of this.#surfaces.values()) clearTimeout(timer);
    this.#surfaces.clear();
  }

  #pointsOf(surface: string): PointerPoint[] {
    return [...(this.#surfaces.get(surface)?.byActor.values() ?? [])];
  }

  #newSurface(name: string): SurfacePoints {
    if (this.#surfaces.size >= mostSurfaces) this.#prune();
    const surface = { byActor: new Map(), announcedAt: -Infinity };
    this.#surfaces.set(name, surface);
    return surface;
  }

  #prune(): void {
    const now = this.services.clock.now();
    for (const [name, { byActor }] of this.#surfaces) {
      for (const [id, point] of byActor) if (!isCurrent(point, now)) byActor.delete(id);
      if (byActor.size === 0) this.#drop(name);
    }
    const newest = ({ byActor }: SurfacePoints) => Math.max(...[...byActor.values()].map(({ at }) => at));
    const [oldest] = [...this.#surfaces].sort(([, one], [, other]) => newest(one) - newest(other));
    if (oldest && this.#surfaces.size >= mostSurfaces) this.#drop(oldest[0]);
  }

  #drop(name: string): void {
    clearTimeout(this.#surfaces.get(name)?.timer);
    this.#surfaces.delete(name);
  }

  #announce(surface: string, points: SurfacePoints): void {
    if (points.timer) return;
    const emit = () => {
      points.timer = undefined;
      points.announcedAt = performance.now();
      this.services.bus.emit('pointers.changed', { surface, points: this.on(surface) });
    };
    const early = points.announcedAt + gapMs - performance.now();
    if (early > 0) points.timer = setTimeout(emit, early).unref();
    else emit();
  }
}

/** For an agent: what the others do on a surface, a line for each. */
function pointerLines(points: readonly PointerPoint[], actorId: string, now: number): string {
  return points
    .filter((point) => point.actor.id !== actorId && isCurrent(point, now))
    .map((point) => pointerLine(point, now - point.at))
    .join('\n');
}

/** A person who rests is still there; an agent's pointer says little after a while. */
function isCurrent({ actor, at }: PointerPoint, now: number): boolean {
  return Math.abs(now - at) < (actor.kind === 'person' ? 300_000 : 15_000);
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
