import { asText } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { addRepairNotes } from '../../../turns/repair-notes.ts';
import { wordNamespaces } from '../mirror/renumber-edits.ts';

const [said, told] = wordNamespaces;
export const maxWordChars = 400;

/** What each PC says of an agent's home project that it doesn't mirror. The agent reads each reason once. */
export class HomeWords {
  constructor(
    private readonly services: Pick<Services, 'clock' | 'log' | 'kv' | 'numbers' | 'pcs'>,
    private readonly changed: (key: string) => void,
  ) {}

  of(key: string): string | undefined {
    const { why } = this.services.kv.get<{ why?: unknown }>(said, key) ?? {};
    return typeof why === 'string' ? why : undefined;
  }

  /** Of this PC. */
  own(): string[] {
    const own = `@${this.services.numbers.self()?.device}`;
    return this.services.kv.keys(said).filter((key) => key.endsWith(own));
  }

  /** Empty when this PC mirrors the folder. */
  say(agentId: string, why: string): void {
    const pc = this.services.numbers.self()?.device;
    const key = `${agentId}@${pc}`;
    if (!pc || (this.of(key) ?? '') === why) return;
    this.hear(key, why);
    this.changed(key);
  }

  hear(key: string, why: string): void {
    const { kv, clock } = this.services;
    kv.set(said, key, { why: firstChars(why, maxWordChars) }, clock.now());
    this.tell(key, why);
  }

  tell(key: string, why: string): void {
    const { kv, pcs, clock, log } = this.services;
    const agentId = key.slice(0, key.indexOf('@'));
    if (pcs.agentElsewhere(agentId)) return;
    if (!why) kv.delete(told, key);
    else if (asText(kv.get(told, key)) !== why) {
      kv.set(told, key, why, clock.now());
      const note = `My home project is not mirrored: ${firstChars(why, maxWordChars)}.`;
      guarded(log, 'home project line not kept', () => addRepairNotes(this.services, agentId, 'main', [note]), {
        agentId,
      });
    }
  }
}
