import { attempt } from '../../../../common/attempt.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asText } from '../../../../common/json.ts';

/** Follows the lines that were steered into a turn until the model has read them and Claude Code is done with them. */
export class SteeredLines {
  count = 0;
  /** By uuid, until Claude Code replays the line. */
  readonly #unread = new Map<string, (() => void) | undefined>();
  /** These are in the input of the next model call. */
  readonly #due: ((() => void) | undefined)[] = [];
  readonly #open = new Set<string>();
  /** Older versions do not say when they are done with a line. */
  reportsLifecycle = false;

  get anyOpen(): boolean {
    return this.#open.size > 0;
  }

  get neverReplayed(): number {
    return this.#unread.size;
  }

  sent(uuid: string, taken?: () => void): void {
    this.count++;
    this.#unread.set(uuid, taken);
    this.#open.add(uuid);
  }

  inFirstLine(taken?: () => void): void {
    this.#due.push(taken);
  }

  see(line: JsonObject): void {
    const uuid = asText(line.uuid);
    if (line.type === 'user' && line.isReplay === true && this.#unread.has(uuid)) {
      this.#due.push(this.#unread.get(uuid));
      this.#unread.delete(uuid);
    } else if (line.type === 'command_lifecycle') {
      if (line.state !== 'queued' && line.state !== 'started') this.#open.delete(asText(line.command_uuid));
    }
    const says = Array.isArray(line.capabilities) && line.capabilities.includes('msg_lifecycle_v1');
    if (says || line.type === 'command_lifecycle') this.reportsLifecycle = true;
  }

  modelCallStarted(): void {
    for (const taken of this.#due.splice(0)) attempt(() => taken?.());
  }
}
