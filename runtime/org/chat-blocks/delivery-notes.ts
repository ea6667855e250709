import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { deliveryPrefix, summaryOnlyText } from './texts.ts';

/** What a text quotes of a chat. */
export interface Quotes {
  chatId: string;
  marks: string;
  /** One of the lines changed before the model had read the text, which was taken back: it is to be written anew. */
  takenBack(): void;
}

/** Hands a text to the running engine; false when it cannot take it. */
export type Tell = (text: string, quotes?: Quotes) => Promise<boolean>;

/** Tells an agent what became of its blocks: at once where that is possible, and in its next turn. */
export class DeliveryNotes {
  readonly #forNextTurn = new Set<string>();
  readonly #faults = new Set<string>();
  #tell?: Tell;
  #toldOfSummary = false;

  constructor(
    private readonly services: Services,
    private readonly runId: string,
  ) {}

  get forNextTurn(): string[] {
    return [...this.#forNextTurn];
  }

  attach(tell: Tell): void {
    this.#tell = tell;
    this.#toldOfSummary = false;
  }

  async tell(text: string, quotes?: Quotes): Promise<boolean> {
    return (await this.#tell?.(`${deliveryPrefix}${text}`, quotes).catch(() => false)) ?? false;
  }

  async problem(text: string, mayTell: boolean): Promise<void> {
    this.#forNextTurn.add(text);
    this.record(text, 'chat block not posted');
    if (mayTell) await this.tell(text);
  }

  /** Of a block that went out, with something in it that nobody can read: the agent sends that again, so it hears of it once. */
  async fault(text: string, mayTell: boolean): Promise<void> {
    if (this.#faults.has(text)) return;
    this.#faults.add(text);
    if (!mayTell || !(await this.tell(text))) this.#forNextTurn.add(text);
  }

  async summaryOnly(): Promise<void> {
    this.record(summaryOnlyText, 'mid-turn text arrived only as a summary');
    if (this.#toldOfSummary) return;
    this.#toldOfSummary = true;
    if (!(await this.tell(summaryOnlyText))) this.#forNextTurn.add(summaryOnlyText);
  }

  record(text: string, logLine: string): void {
    const { services, runId } = this;
    services.log.info(logLine, { runId });
    const journal = () => services.runs.item(runId, { kind: 'note', data: { chatOut: text } });
    guarded(services.log, 'chat block note not journalled', journal, { runId });
  }
}
