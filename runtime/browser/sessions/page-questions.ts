import type { Dialog, Page } from 'playwright-core';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';

const longestShown = 300;
const mostTold = 10;
const floodMs = 5000;

/** A person who has the browser: before the picture, or before its real window, where they answer themselves. */
type PersonAt = 'picture' | 'window' | undefined;

/**
 * What pages ask in windows of the browser's own, which hold the page until they are answered. The first answer is no.
 * An agent or a person that was told of it and takes its step again gets a yes; a page that asks again by itself does not.
 */
export class PageQuestions {
  /** Until then somebody acts on the page, so that a yes may be theirs. */
  answersUntil = 0;
  /** What the person before the picture reads of the last one. */
  forPerson?: string;
  #news: string[] = [];
  #refused = new Set<string>();
  #told = new Set<string>();
  /** When each page asked last. */
  readonly #times = new WeakMap<Page, number[]>();

  constructor(private readonly personAt: () => PersonAt) {}

  async answer(dialog: Dialog): Promise<void> {
    const page = dialog.page();
    if (page) this.#times.set(page, [...(this.#times.get(page) ?? []), performance.now()].slice(-mostTold));
    const person = this.personAt();
    const [type, message] = [dialog.type(), firstChars(oneLine(dialog.message()), longestShown)];
    // They may be leaving the page from the app, where nobody would answer.
    if (person === 'window' && type !== 'beforeunload') return;
    const isAllowed = type !== 'confirm' || (performance.now() < this.answersUntil && this.#told.delete(message));
    if (person && type !== 'beforeunload') this.#tellPerson(type, message, isAllowed);
    else if (type !== 'beforeunload') this.#note(type, message, isAllowed);
    await (isAllowed && type !== 'prompt' ? dialog.accept() : dialog.dismiss()).catch(() => {});
  }

  async during<Done>(steps: () => Promise<Done>): Promise<Done> {
    this.answersUntil = Infinity;
    try {
      return await steps();
    } finally {
      this.answersUntil = 0;
    }
  }

  /** What gets a yes when it is asked during the agent's next steps. */
  get allowed(): string {
    return [...this.#told].join(' ');
  }

  /** Its questions follow each other so quickly that it would never go to another page. */
  floods(page: Page): boolean {
    const times = this.#times.get(page) ?? [];
    return times.length === mostTold && performance.now() - (times[0] ?? 0) < floodMs;
  }

  /** What to tell the agent of them. */
  take(): string {
    const news = this.#news.join('\n');
    this.#news = [];
    this.#told = this.#refused;
    this.#refused = new Set();
    return news;
  }

  #tellPerson(type: string, message: string, isAllowed: boolean): void {
    const answers: Record<string, string> = {
      confirm: 'It got a no; do the same again to say yes.',
      prompt: 'It got no text.',
    };
    this.forPerson =
      type === 'confirm' && isAllowed ? undefined : `The page says: "${message}" ${answers[type] ?? ''}`.trim();
    if (type === 'confirm' && !isAllowed) this.#told = new Set([message]);
  }

  #note(type: string, message: string, isAllowed: boolean): void {
    if (this.#news.length === mostTold) return;
    if (type === 'confirm' && !isAllowed) this.#refused.add(message);
    const quoted = `"${message}"`;
    const news: Record<string, string> = {
      alert: `The page said in a window: ${quoted}`,
      prompt: `The page asked for a text in a window, which I cannot give: ${quoted}`,
      confirm: isAllowed
        ? `The page asked again and got a yes: ${quoted}`
        : `The page asked and got a no: ${quoted}. To say yes, I take the same step again.`,
    };
    this.#news.push(news[type] ?? quoted);
  }
}
