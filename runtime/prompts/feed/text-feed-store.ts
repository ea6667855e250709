import { statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined, numberOrUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import { asObject, type JsonObject, trimmed } from '../../../common/json.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { isMissingFile } from '../../../machine/files/read-text-file.ts';
import type { Services } from '../../services.ts';
import { feedText, isFeedPath, readManifestLists, readTextManifest, type TextManifest } from './text-manifest.ts';

export interface StandardText {
  text: string;
  /** 0 when the manifest does not list the text. */
  v: number;
  from: 'app' | 'feed';
}

/** `texts` and `tasks` are those that the feed brought. */
interface FeedState extends TextManifest {
  checkedAt?: number;
  okAt?: number;
  error?: string;
  /** YYYY-MM-DD. Tasks dated before it are never given. */
  since?: string;
}

const namespace = 'texts-feed';
const maxTextBytes = 128 * 1024;

/** The standard texts by their path in the resources folder, and what the feed remembers. */
export class TextFeedStore {
  readonly #texts = new Map<string, StandardText | undefined>();
  #manifest?: TextManifest;

  constructor(private readonly services: Pick<Services, 'paths' | 'kv' | 'clock' | 'log'>) {}

  manifest(): TextManifest {
    this.#manifest ??= readTextManifest(this.#manifestJson());
    return this.#manifest;
  }

  state(): FeedState {
    const stored = this.#stored('state');
    return dropUndefined({
      ...readManifestLists(stored),
      checkedAt: numberOrUndefined(stored.checkedAt),
      okAt: numberOrUndefined(stored.okAt),
      error: trimmed(stored.error) || undefined,
      since: trimmed(stored.since) || undefined,
    });
  }

  saveState(state: FeedState): void {
    this.services.kv.set(namespace, 'state', state, this.services.clock.now());
  }

  /** When a task from the makers was given to the company. */
  givenAt(path: string): number | undefined {
    return numberOrUndefined(this.#stored('given')[path]);
  }

  markGiven(path: string): void {
    const now = this.services.clock.now();
    this.services.kv.set(namespace, 'given', { ...this.#stored('given'), [path]: now }, now);
  }

  feedFile(path: string): string {
    return join(this.services.paths.data, 'feed', path);
  }

  version(path: string): number {
    return this.get(path)?.v ?? this.#listedVersion(path);
  }

  get(path: string): StandardText | undefined {
    if (!isFeedPath(path)) return undefined;
    if (!this.#texts.has(path)) this.#texts.set(path, this.read(path));
    return this.#texts.get(path);
  }

  invalidate(): void {
    this.#texts.clear();
  }

  /** The shipped file as it is now. */
  read(path: string): StandardText | undefined {
    const file = join(this.services.paths.resources, path);
    const raw = attempt(() => (statSync(file).size <= maxTextBytes ? readFileSync(file, 'utf8') : undefined));
    return raw === undefined ? undefined : { text: feedText(raw), v: this.#listedVersion(path), from: 'app' };
  }

  #listedVersion(path: string): number {
    return this.manifest().texts[path]?.v ?? 0;
  }

  #stored(key: string): JsonObject {
    const value = this.services.kv.get(namespace, key);
    return asObject(value);
  }

  #manifestJson(): unknown {
    const { paths, log } = this.services;
    try {
      return JSON.parse(readFileSync(join(paths.resources, 'texts.json'), 'utf8'));
    } catch (error) {
      if (!isMissingFile(error)) log.warn('text manifest unreadable', { error: errorText(error) });
      return undefined;
    }
  }
}
