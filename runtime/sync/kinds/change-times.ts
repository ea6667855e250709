import { isDeepStrictEqual } from 'node:util';
import type { Services } from '../../services.ts';

/** A later edit has to beat the merges that other PCs made of the one before. */
const editStep = 10;

type Times = Record<string, number>;
/** By name, a text that is another one for each value; empty for none. */
export type Prints = Record<string, string>;
type Noted = Record<string, { at: number; h: string }>;

/** When each part of a record changed here. A record whose parts change by themselves is merged part by part. */
export class ChangeTimes {
  constructor(
    private readonly services: Pick<Services, 'kv' | 'numbers' | 'clock'>,
    private readonly namespace: string,
  ) {}

  /** `seen`: what others have said of a part since, which an edit here replaces. */
  of(key: string, prints: Prints, seen: Times = {}): Times {
    const { kv, clock } = this.services;
    const noted = kv.get<Noted>(this.namespace, key);
    const times: Times = {};
    let first: number | undefined;
    for (const name of new Set([...Object.keys(prints), ...Object.keys(noted ?? {})])) {
      const [h, before] = [prints[name] ?? '', noted?.[name]];
      if (before?.h === h) times[name] = before.at;
      else if (before) times[name] = Math.max(clock.now(), before.at + editStep, (seen[name] ?? 0) + editStep);
      else if (h !== '' && noted) times[name] = clock.now();
      else if (h !== '') times[name] = first ??= this.#fromBefore();
    }
    return times;
  }

  note(key: string, prints: Prints, times: Times = this.of(key, prints)): void {
    const { kv, clock } = this.services;
    const noted = Object.fromEntries(Object.entries(times).map(([name, at]) => [name, { at, h: prints[name] ?? '' }]));
    if (!isDeepStrictEqual(noted, kv.get(this.namespace, key))) kv.set(this.namespace, key, noted, clock.now());
  }

  isNoted(key: string): boolean {
    return this.services.kv.has(this.namespace, key);
  }

  /** Whether something is otherwise than it was noted. */
  isNews(key: string, prints: Prints): boolean {
    const noted = this.services.kv.get<Noted>(this.namespace, key);
    return noted !== undefined && Object.entries(this.of(key, prints)).some(([name, at]) => noted[name]?.at !== at);
  }

  forget(key: string): void {
    this.services.kv.delete(this.namespace, key);
  }

  /** The longer a device is in the company, the later: what it had before the PCs met stands against a newcomer's. */
  #fromBefore(): number {
    const { numbers, clock } = this.services;
    return -(numbers.device(numbers.self()?.device ?? 0)?.addedAt ?? clock.now());
  }
}
