import { randomUUID } from 'node:crypto';
import type { JsonObject } from '../../../../common/json.ts';
import { asText } from '../../../../common/json.ts';
import type { Masker } from '../../../../common/redaction/mask-strings.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import type { ProcessLease } from '../../../../machine/processes/process-lease.ts';
import type { LeftCommands } from '../../contract/engine-request.ts';
import { interruptWaitMs } from '../claude-process.ts';
import { controlRequest, writeLine } from '../input-lines.ts';
import { answerPrompt } from './prompt-check.ts';

/**
 * The process of a finished turn, which stays for the commands that it runs in the background. It does no more than that: at
 * a command's end Claude Code would set the model to work again, unseen. That is refused, and the runtime is told.
 */
export class LeftProcess implements LeftCommands {
  readonly #running: Map<string, string>;
  readonly #news: string[] = [];
  #onEnd?: (news: string) => void;
  #isOver = false;

  constructor(
    private readonly lease: ProcessLease,
    running: ReadonlyMap<string, string>,
    private readonly mask: Masker = (text) => text,
  ) {
    this.#running = new Map(running);
    void lease.exited.then(() => {
      const names = this.names.map((name) => `"${name}"`).join(', ');
      this.#running.clear();
      if (names) this.#tell(`${names} ended with Claude Code, which ran it.`);
    });
  }

  get names(): string[] {
    return [...this.#running.values()];
  }

  follow(onEnd: (news: string) => void): void {
    this.#onEnd = onEnd;
    for (const news of this.#news.splice(0)) onEnd(news);
  }

  take(line: JsonObject): void {
    const answer = answerPrompt(line, false);
    if (answer) {
      writeLine(this.lease, answer);
      if (this.#running.size === 0) this.#close();
    }
    const id = asText(line.task_id);
    if (line.subtype !== 'task_notification' || !this.#running.has(id)) return;
    const summary = asText(line.summary) || `"${this.#running.get(id)}" has ended.`;
    const file = asText(line.output_file);
    this.#running.delete(id);
    // It is about to ask for the model, and would go on without an answer if its input were closed.
    if (this.#running.size === 0) unrefTimers.set(() => this.#close(), interruptWaitMs);
    this.#tell(firstChars(this.mask(`${summary}${file && `. Its output: ${file}`}`), 1000));
  }

  async stop(): Promise<void> {
    this.#isOver = true;
    for (const id of this.#running.keys())
      writeLine(this.lease, controlRequest(`stop_${randomUUID()}`, { subtype: 'stop_task', task_id: id }));
    this.#running.clear();
    this.#close();
    await this.lease.exited;
  }

  #close(): void {
    this.lease.child.stdin?.end();
    void this.lease.releaseAfter(interruptWaitMs);
  }

  #tell(news: string): void {
    if (this.#isOver) return;
    if (this.#onEnd) this.#onEnd(news);
    else this.#news.push(news);
  }
}
