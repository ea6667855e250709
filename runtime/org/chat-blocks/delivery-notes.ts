import { asObject, asObjects, asText, tryParseJson } from '../../../common/json.ts';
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

interface Written {
  block: { body: string; files: string };
  /** How many texts the agent had finished before. */
  behind: number;
}

interface Note {
  text: string;
  /** What did not go out, or not whole, when the agent has heard of it at once. */
  failed?: Written;
  /** The run item before which nothing was sent in its place. */
  fromSeq?: number;
}

/** Tells an agent what became of its blocks: at once where that is possible, and in its next turn. */
export class DeliveryNotes {
  #forNextTurn: Note[] = [];
  readonly #faults = new Set<string>();
  #tell?: Tell;
  #toldOfSummary = false;

  constructor(
    private readonly services: Services,
    readonly runId: string,
  ) {}

  /** Told again of what it has sent since it heard, the agent would send that twice. */
  forNextTurn(): string[] {
    const fromSeqs = this.#forNextTurn.flatMap(({ failed, fromSeq }) => (failed && fromSeq) ?? []);
    const sent = fromSeqs.length > 0 ? this.#sentByTool(Math.min(...fromSeqs)) : [];
    const left = this.#forNextTurn.filter(({ failed }) => !failed || !sent.includes(failed.block.body));
    return [...new Set(left.map(({ text }) => text))];
  }

  wentOut({ block, behind }: Written): void {
    this.#forNextTurn = this.#forNextTurn.filter(({ failed }) => {
      if (!failed || failed.behind >= behind) return true;
      return failed.block.body ? failed.block.body !== block.body : failed.block.files !== block.files;
    });
  }

  attach(tell: Tell): void {
    this.#tell = tell;
    this.#toldOfSummary = false;
  }

  async tell(text: string, quotes?: Quotes): Promise<boolean> {
    return (await this.#tell?.(`${deliveryPrefix}${text}`, quotes).catch(() => false)) ?? false;
  }

  async problem(text: string, mayTell: boolean, failed?: Written): Promise<void> {
    const note: Note = { text, fromSeq: this.record(text, 'chat block not posted') };
    this.#forNextTurn.push(note);
    if (mayTell && (await this.tell(text))) note.failed = failed;
  }

  /** Of a block that went out, with something in it that nobody can read: the agent sends that again, so it hears of it once. */
  async fault(text: string, mayTell: boolean): Promise<void> {
    if (this.#faults.has(text)) return;
    this.#faults.add(text);
    if (!mayTell || !(await this.tell(text))) this.#forNextTurn.push({ text });
  }

  async summaryOnly(): Promise<void> {
    this.record(summaryOnlyText, 'mid-turn text arrived only as a summary');
    if (this.#toldOfSummary) return;
    this.#toldOfSummary = true;
    if (!(await this.tell(summaryOnlyText))) this.#forNextTurn.push({ text: summaryOnlyText });
  }

  #sentByTool(fromSeq: number): string[] {
    const { services, runId } = this;
    const read = () =>
      services.runs.items(runId, { kinds: ['tool_result'], fromSeq }).flatMap(({ name, data }) => {
        const { sent } = name === 'chat.send' ? asObject(tryParseJson(asText(data.output))) : {};
        return asObjects(sent).flatMap(({ messageId }) => services.chats.message(asText(messageId))?.body ?? []);
      });
    return guarded(services.log, 'lines sent by chat.send not read', read, { runId }) ?? [];
  }

  record(text: string, logLine: string): number | undefined {
    const { services, runId } = this;
    services.log.info(logLine, { runId });
    const journal = () => services.runs.item(runId, { kind: 'note', data: { chatOut: text } }).seq;
    return guarded(services.log, 'chat block note not journalled', journal, { runId });
  }
}
