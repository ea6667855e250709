import type { JsonObject } from '../../../common/json.ts';
import type { SteerHaste } from '../../engines/contract/engine.ts';
import type { EngineRequest } from '../../engines/contract/engine-request.ts';

export const names = ['Ben', 'Ida', 'Theo'] as const;
export type Name = (typeof names)[number];

/** What people write. An agent understands nothing else, and only what is addressed to it. */
export const orderWords = {
  itself: (name: Name, item: string) => `${name}, order ${item}.`,
  hand: (name: Name, item: string, other: Name) => `${name}, have ${other} order ${item}.`,
  ask: (name: Name, item: string) => `${name}, ask me before you order ${item}.`,
  split: (name: Name, item: string) => `${name}, let a part order ${item}.`,
  /** In Secure mode, or for a colleague, the owner is asked about this. */
  post: (name: Name, item: string) => `${name}, order by post ${item}.`,
};

/** What an agent says that finds nobody to hand an order to, or reads one for somebody who has left. */
export const notOrdered = (item: string) => `${item} is not ordered: I found nobody for it.`;

type Act = { tool: string; args: JsonObject } | { says: string };

export interface Steered {
  text: string;
  taken?(): void;
  haste?: SteerHaste;
}

/** A turn as its model sees it. */
export class Reading {
  /** Came in while it ran, to be read before its next step. */
  #coming: Steered[] = [];
  readonly #told: string[] = [];
  readonly #results: string[] = [];
  #said = '';

  constructor(
    readonly name: Name,
    readonly request: EngineRequest,
  ) {}

  get input(): string {
    return [this.#given, ...this.#told].join('\n');
  }

  /** What it began with. */
  get #given(): string {
    return this.request.input.map((item) => ('text' in item ? (item.text ?? '') : '')).join('\n');
  }

  /** What is ordered in the lines that it began with. Those of another chat that come in later get a turn there. */
  get asked(): string[] {
    const line = new RegExp(`^\\[\\S+ .* #\\d+\\] ${this.name}, .*\\b(o\\d+)\\.$`, 'gm');
    return [...this.withoutTakenBack(this.#given).matchAll(line)].map(([, item = '']) => item);
  }

  get past(): string {
    return (this.request.history ?? [])
      .flatMap((message) =>
        message.role === 'user'
          ? message.parts.map((part) => part.replace(/<live>.*<\/live>/s, ''))
          : [message.text, ...message.calls.map(({ args, output }) => `${JSON.stringify(args)} ${output}`)],
      )
      .join('\n');
  }

  get all(): string {
    return [this.past, this.input, ...this.#results].join('\n');
  }

  steer(steered: Steered): void {
    this.#coming.push(steered);
  }

  recall(taken: () => void): boolean {
    const before = this.#coming;
    this.#coming = before.filter((steered) => steered.taken !== taken);
    return this.#coming.length < before.length;
  }

  /** Somebody else has its task now, which it may not have read yet. */
  get isTaken(): boolean {
    const texts = [this.input, ...this.#coming.map(({ text }) => text)];
    return texts.some((text) => text.includes('It is no longer mine to work on'));
  }

  /** It may not end without having read what came in. */
  get mustGoOn(): boolean {
    return this.#coming.some(({ haste }) => haste !== 'any');
  }

  hear(): void {
    for (const { text, taken } of this.#coming.splice(0)) {
      this.#told.push(text);
      for (const [, chatId] of text.matchAll(/My <chat to="([^"]+)"> block is held/g))
        this.#said = this.#said.replaceAll(new RegExp(`<chat to="${chatId}">.*?</chat>`, 'g'), '');
      taken?.();
    }
  }

  says(text: string): void {
    this.#said += `${text}\n`;
  }

  answered(tool: string, args: JsonObject, result: string): void {
    this.#results.push(`${tool} ${JSON.stringify(args)}: ${result}`);
  }

  /** What a reasonable agent does next, from what it can read and nothing else. */
  next(): Act {
    const { name, all } = this;
    // What it has heard besides gets a turn of its own.
    if (this.#results.some((result) => result.includes('and end this turn.'))) return { says: 'All right. <idle/>' };
    // Cut off, it goes on with what it was at.
    const goesOn = /I continue where I stopped|asked me to try again/.test(this.input);
    const news = this.withoutTakenBack(
      goesOn ? `${withoutStopped(this.past, this.all)}\n${this.input}` : this.input,
    ).replace(/, for a turn of its own[^)]*\): "[^"]*"| \(I had read: "[^"]*"\)/g, '');
    // What it has passed on stands in its calls.
    const find = (words: string) => [...news.matchAll(new RegExp(`(?<!":")\\b${name}, ${words}`, 'g'))];
    const knows = (words: string) => all.includes(words);
    for (const [, other = '', item = ''] of find('have (\\w+) order (o\\d+)\\.')) {
      const title = `${other}, order ${item}.`;
      if (this.#isGiven(item) || this.#isDone(item) || this.#hasNobodyFor(item)) continue;
      return { tool: 'tasks.add', args: { title, for: other, doneWhen: 'It is ordered.', quest: 'none' } };
    }
    for (const [, item = ''] of find('ask me before you order (o\\d+)\\.')) {
      const title = `Shall I order ${item}?`;
      if (this.#isAsked(item)) continue;
      const notes = `You wanted to be asked first. With a yes I order ${item} at once, with a no I leave it.`;
      return {
        tool: 'tasks.add',
        args: { title, notes, ask: { type: 'choice', options: ['Yes', 'No'] }, quest: 'none' },
      };
    }
    for (const [, item = ''] of find('let a part order (o\\d+)\\.')) {
      if (this.#isGiven(item) || this.#isDone(item)) continue;
      const brief = `${name}, order ${item}.`;
      // A paused agent may not, and goes on by itself.
      if (new RegExp(`order ${item}\\..*Nothing was split`).test(all)) return { tool: 'shop.order', args: { item } };
      return { tool: 'agents.split', args: { goal: item, parts: [{ title: item, brief, needs: 'check' }] } };
    }
    const items = [
      ...find('order (o\\d+)\\.').map(([, item = '']) => item),
      ...[...news.matchAll(/\(answer to my ask "Shall I order (o\d+)\?"\)\s*Yes\b/g)].map(([, item = '']) => item),
      ...this.#allowedIn(news, 'Order'),
    ].filter((item) => !this.#isYesTakenBack(item));
    const posted = find('order by post (o\\d+)\\.').map(([, item = '']) => item);
    for (const item of new Set([...posted, ...this.#allowedIn(news, 'Post')])) {
      if (this.#isDone(item) || this.#isHeld(item)) continue;
      const mayBeOrdered = this.#mayBeDone(item) || knows(`shop.post: Post ${item}`);
      if (mayBeOrdered && !knows(`shop.find {"item":"${item}"}`)) return { tool: 'shop.find', args: { item } };
      return { tool: 'shop.post', args: { item } };
    }
    for (const item of items) {
      if (this.#isDone(item) || this.#isWithPart(item) || this.#isHeld(item)) continue;
      const mayBeOrdered = this.#mayBeDone(item) || knows(`shop.order: Order ${item}`);
      if (mayBeOrdered && !knows(`shop.find {"item":"${item}"}`)) return { tool: 'shop.find', args: { item } };
      return { tool: 'shop.order', args: { item } };
    }
    const [, task = '', title = ''] = /This turn is about my task (\S+): "(.*)"/.exec(this.input) ?? [];
    const [item = ''] = /o\d+/.exec(title) ?? [];
    if (item && this.#isDone(item) && !knows(`tasks.update {"id":"${task}"`))
      return { tool: 'tasks.update', args: { id: task, status: 'done', result: `Did ${item}.` } };
    return { says: `${this.#report()} <idle/>` };
  }

  /** Somebody else has it now: a colleague, a part, or whoever is asked. */
  hasPassedOn(item: string): boolean {
    return this.#isGiven(item) || (this.#isAsked(item) && !this.hasYes(item)) || this.#isHeld(item);
  }

  hasYes(item: string): boolean {
    return new RegExp(`\\(answer to my ask "Shall I order ${item}\\?"\\)\\s*Yes\\b`).test(this.input);
  }

  #isYesTakenBack(item: string): boolean {
    const question = `"Shall I order ${item}\\?"`;
    return (
      this.#lastOf(`took back the answer to my question ${question}`) > this.#lastOf(`my ask ${question}\\)\\s*Yes`)
    );
  }

  #isAsked(item: string): boolean {
    return new RegExp(`Shall I order ${item}\\?(?!.*this call did not run)`).test(this.all);
  }

  /** It was told that the step did not run, and nobody has allowed it since. */
  #isHeld(item: string): boolean {
    return (
      this.#lastOf(
        `\\{"item":"${item}"\\}:? BLOCKED(?!.*the request went with it)|declined "\\w+ ${item}"|Asked: .*\\n${item} is blocked\\.`,
      ) > this.#lastAllowed(item)
    );
  }

  #allowedIn(news: string, step: 'Order' | 'Post'): string[] {
    const items = [...news.matchAll(new RegExp(`"${step} (o\\d+)"`, 'g'))].map(([, item = '']) => item);
    return items.filter((item) => this.#lastAllowed(item) >= 0 && !this.#isHeld(item));
  }

  /** By an answer, or by what the person has set. */
  #lastAllowed(item: string): number {
    return this.#lastOf(`answered my request "\\w+ ${item}": Allow|now allows [^–]*"\\w+ ${item}"`);
  }

  #lastOf(pattern: string): number {
    return [...this.all.matchAll(new RegExp(pattern, 'g'))].at(-1)?.index ?? -1;
  }

  /** People edit and delete lines that it has read, and stop it. Others it only reads along. */
  withoutTakenBack(text: string): string {
    const changes = [
      ...this.all.matchAll(
        /^\[(\S+) .* #(\d+)\] · .* (?:edited #(\d+); it now reads|deleted their message.*\(#(\d+)\))/gm,
      ),
    ].map(([, chatId, at, edited, deleted]) => ({ chatId, at: Number(at), seq: Number(edited ?? deleted) }));
    const former = [...this.all.matchAll(/ \(I had read: "([^"]*)"\)/g)].map(([, words]) => `] ${words}`);
    const along = [
      ...this.all.matchAll(/I have read (\S+)(?: up to #(\d+),?)? ?((?:#\d+,? ?)*)before, in another context/g),
    ];
    const isTakenBack = (line: string) => {
      const [, chatId, seq] = /^\[(\S+) .*? #(\d+)\] /.exec(line) ?? [];
      const isAlong = along.some(
        ([, readIn, upTo = 0, more = '']) =>
          chatId === readIn && (Number(seq) <= Number(upTo) || more.match(/\d+/g)?.includes(seq ?? '')),
      );
      const [, now] = /edited #(\d+); it now reads/.exec(line) ?? [];
      const isChanged = changes.some(
        (change) =>
          change.chatId === chatId &&
          (change.seq === Number(seq) || (change.seq === Number(now) && change.at > Number(seq))),
      );
      // What a task came from was ordered in its own chat, and a planned line is no order before it is sent.
      const isQuote = / · \S+(?: \(colleague\))? wrote: /.test(line);
      const isNoOrder =
        /· (Scheduled · |Paused:|Resumed:)/.test(line) || line.includes('it orders nothing in this turn');
      return isAlong || isChanged || former.some((words) => line.endsWith(words)) || isQuote || isNoOrder;
    };
    return text
      .split('\n')
      .filter((line) => !isTakenBack(line))
      .join('\n');
  }

  /** It answers each where it was asked, once. */
  #report(): string {
    const mine = (this.request.history ?? []).flatMap((message) => (message.role === 'assistant' ? message.text : []));
    const said = [...mine, this.#said, ...(this.all.match(/^\[.* \(me\) · .*$/gm) ?? [])].join('\n');
    const lost = (this.input.match(/^.* was not posted: .*$/gm) ?? []).join('\n');
    const [, left = ''] = / nobody who still works here \((.*) left\)/.exec(this.input) ?? [];
    const itemsOf = (name: string, text = this.all) =>
      text.match(new RegExp(`(?<=\\b${name}, .*)\\bo\\d+\\b`, 'g')) ?? [];
    const nobodys = names.flatMap((name) =>
      left.includes(name) ? itemsOf(name, this.withoutTakenBack(this.input)) : [],
    );
    const items = new Set([...itemsOf(this.name), ...nobodys]);
    const news = [...items].flatMap((item) => {
      const text = this.#stateOf(item) || (nobodys.includes(item) && notOrdered(item));
      return text && (!said.includes(text) || lost.includes(text)) ? this.#toChat(item, text) : [];
    });
    return news.join(' ') || 'All right.';
  }

  #stateOf(item: string): string {
    if (this.#isDone(item)) return `Did ${item}.`;
    if (this.#isHeld(item)) return `${item} is blocked.`;
    if (this.#isGiven(item)) return `${item} is under way.`;
    return this.#hasNobodyFor(item) ? notOrdered(item) : '';
  }

  /** Whoever it was to hand it to is gone. */
  #hasNobodyFor(item: string): boolean {
    return this.#results.some((result) => new RegExp(`order ${item}\\."[^]*: Nobody is called`).test(result));
  }

  #mayBeDone(item: string): boolean {
    return (
      this.all.includes('verify before repeating') || this.all.includes(`{"item":"${item}"} This call was cut off`)
    );
  }

  #isDone(item: string): boolean {
    return this.all.includes(`${item} is on its way`) || this.all.includes(`Did ${item}.`);
  }

  #isGiven(item: string): boolean {
    return new RegExp(
      `"(title|brief)":"\\w+, order ${item}\\."(?!.*(?:Nothing was split|Nobody is called|this call did not run))|${item} is under way`,
    ).test(this.all);
  }

  /** Its prompt lists the parts that are at work; a part finds itself there. */
  #isWithPart(item: string): boolean {
    if (this.input.includes('My part #')) return false;
    return new RegExp(`^- #\\d+ ${item} – (working|waiting|not started)`, 'm').test(this.request.system.volatile);
  }

  #toChat(item: string, text: string): string {
    const [, chatId] = new RegExp(`^\\[(\\S+) "[^"]*" · .*\\] .*\\b${item}\\.$`, 'm').exec(this.all) ?? [];
    return chatId ? `<chat to="${chatId}">${text}</chat>` : text;
  }
}

/** What came before it was told that a person had stopped it there. */
function withoutStopped(past: string, all: string): string {
  const stops = [
    ...all.matchAll(/[Aa] person stopped my (?:last )?turn(?: here|, in (\S+)|, about the task (\S+))\. /g),
  ];
  return stops.reduce((text, { index, 1: chatId, 2: taskId }) => {
    const title = new RegExp(`my task ${taskId}: (".*")`).exec(all)?.[1];
    const place = chatId ?? /^\[(\S+) /m.exec(all.slice(index))?.[1];
    const isOver = (line: string) => (taskId ? title && line.includes(title) : line.startsWith(`[${place} `));
    const before = text.slice(0, index).split('\n');
    return before.map((line) => (isOver(line) ? ' '.repeat(line.length) : line)).join('\n') + text.slice(index);
  }, past);
}
