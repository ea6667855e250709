import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';

type Company = Awaited<ReturnType<typeof testTurns>>;
type Attempt = Awaited<ReturnType<Company['next']>>;

const plays = Number(process.env.RANDOM_ANSWERS) || 6;

/** Some answers to other chats differ by their files alone. */
const inFile = (item: string) => item.endsWith('2') || item.endsWith('5');
const block = (chatId: string, item: string) =>
  inFile(item) ? `<chat to="${chatId}" files="${item}.pdf">Here.</chat>` : `<chat to="${chatId}">re ${item}.</chat>`;
const timesIn = ({ body, attachments }: Message, item: string) =>
  body.split(`re ${item}.`).length - 1 + attachments.filter(({ name }) => name === `${item}.pdf`).length;

/** Ben answers each question that he reads, once, and again only when he is told that nobody heard him. */
class Mind {
  #attempt?: Attempt;
  #given = '';
  #coming: { text: string; arrived?(): void }[] = [];
  #words = '';
  /** What he knows to have said. */
  readonly #said = new Set<string>();

  readonly engine = {
    steerConfirms: true,
    steer: async (_: string, text: string, arrived?: () => void) =>
      this.#attempt !== undefined && this.#coming.push({ text, arrived }) > 0,
    recall: (arrived: () => void) => {
      const before = this.#coming.length;
      this.#coming = this.#coming.filter((one) => one.arrived !== arrived);
      return this.#coming.length < before;
    },
  };

  constructor(private readonly isHeard: (item: string) => boolean) {}

  get isAtWork(): boolean {
    return this.#attempt !== undefined;
  }

  begin(attempt: Attempt): void {
    [this.#attempt, this.#coming, this.#words, this.#given] = [attempt, [], '', ''];
    this.#read(attempt.text);
  }

  /** Says all that he has to say to what he has read. */
  write(ownChatId: string): void {
    const open = [...this.#given.matchAll(/^\[([\d.]+) .*?\b(q\d+)\?/gm)].filter(
      ([, , item = '']) => !this.#said.has(item),
    );
    const answers = [...new Map(open.map(([, chatId = '', item = '']) => [item, chatId]))].map(([item, chatId]) => {
      this.#said.add(item);
      return chatId === ownChatId ? `re ${item}.` : block(chatId, item);
    });
    const text = answers.sort().join(' ') || '<idle/>';
    const delta = `${this.#words && '\n\n'}${text}`;
    this.#words += delta;
    this.#attempt?.onEvent({ type: 'text', delta });
  }

  /** Goes on with what came in, or ends. */
  async finish(): Promise<void> {
    const coming = this.#coming.splice(0);
    if (coming.length === 0) {
      const attempt = this.#attempt;
      this.#attempt = undefined;
      await attempt?.end(this.#words);
      return;
    }
    this.#attempt?.onEvent({ type: 'answered' });
    for (const { text, arrived } of coming) {
      arrived?.();
      this.#read(text);
    }
  }

  /** What he was writing is forgotten with the turn, but for the blocks that had gone out. */
  cutOff(): void {
    this.#attempt = undefined;
    for (const item of this.#said) if (!this.isHeard(item)) this.#said.delete(item);
  }

  #read(text: string): void {
    this.#given += `\n${text}`;
    const [, open = ''] = /No answer of mine to (.*?) was posted/.exec(text) ?? [];
    for (const seq of open.match(/#\d+/g) ?? [])
      for (const [, item = ''] of text.matchAll(new RegExp(`${seq}\\] (q\\d+)\\?`, 'g'))) this.#said.delete(item);
    const [, kept = ''] = /stands before what I write now \("(.*?)"\)/.exec(text) ?? [];
    for (const [, item = ''] of kept.matchAll(/re (q\d+)\./g)) this.#said.add(item);
    for (const [, chatId = ''] of text.matchAll(/<chat to="(\S+)"> block (?:is|was) held: /g))
      for (const [, item = ''] of this.#words.matchAll(new RegExp(`to="${chatId}"(?: files="|>re )(q\\d+)`, 'g')))
        if (!this.isHeard(item)) this.#said.delete(item);
  }
}

test('whatever comes, is corrected or breaks off: each line gets one answer, in its chat', async () => {
  for (let seed = 1; seed <= plays; seed++) {
    const random = randomNumbers(seed);
    const mind: Mind = new Mind((item) => isHeard(item));
    const company = await testTurns({ engine: mind.engine });
    const { services, chat, say, ben, attempts, answers, pass } = company;
    const rooms = [chat([ben]), chat([ben])];
    const asked = new Map<string, { chatId: string; item: string }>();
    const story: string[] = [];
    let items = 0;
    const chatOf = () => services.turns.activity()[0]?.conversationId ?? '';
    const isHeard = (item: string) => rooms.some((id) => answers(id).some((line) => timesIn(line, item) > 0));
    const step = async (what: string) => {
      story.push(what);
      services.clock.advance(secondMs);
      const waiting = attempts.shift();
      if (waiting) mind.begin(waiting);
      if (what === 'say') {
        const chatId = rooms[random(2)]!;
        const item = `q${++items}`;
        writeFileSync(join(services.paths.workspace, `${item}.pdf`), item);
        asked.set(say(chatId, `${item}?`).id, { chatId, item });
      } else if (what === 'correct' && mind.isAtWork) {
        const last = [...asked].at(-1);
        if (last?.[1].chatId !== chatOf() || isHeard(last[1].item)) return;
        last[1].item = `q${++items}`;
        writeFileSync(join(services.paths.workspace, `${last[1].item}.pdf`), last[1].item);
        services.chats.edit(last[0], `${last[1].item}?`, humanId);
      } else if (what === 'write' && mind.isAtWork) mind.write(chatOf());
      else if (what === 'finish' && mind.isAtWork) {
        mind.write(chatOf());
        await settled();
        await mind.finish();
      } else if (what === 'break off') {
        await company.restart();
        mind.cutOff();
      }
      // A file that is sent takes as long as it likes.
      do await settled();
      while (services.turns.runner.live.size > 0 && !mind.isAtWork && attempts.length === 0);
    };
    const steps = ['say', 'say', 'say', 'correct', 'write', 'finish', 'finish', 'break off'];
    for (let n = 0; n < 25; n++) await step(steps[random(steps.length)]!);
    for (let n = 0; n < 60 && (n < 5 || mind.isAtWork || attempts.length > 0); n++) {
      await step('finish');
      if (!mind.isAtWork && attempts.length === 0) await pass(2 * minuteMs);
    }
    const found = [...asked.values()].map(({ chatId, item }) => {
      const texts = (id: string) => answers(id).reduce((sum, line) => sum + timesIn(line, item), 0);
      return [item, texts(chatId), rooms.reduce((sum, id) => sum + texts(id), 0)];
    });
    expect(found, `${seed}: ${story.join(', ')}`).toEqual([...asked.values()].map(({ item }) => [item, 1, 1]));
  }
});
