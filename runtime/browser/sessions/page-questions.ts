import type { Dialog } from 'playwright-core';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';

const longestShown = 300;
const mostTold = 10;

/**
 * What pages ask in windows of the browser's own, which hold the page until they are answered. The first answer is no.
 * An agent that was told of it and takes its step again gets a yes; a page that asks again by itself does not.
 */
export class PageQuestions {
  #news: string[] = [];
  #refused = new Set<string>();
  #told = new Set<string>();

  async answer(dialog: Dialog): Promise<void> {
    const [type, message] = [dialog.type(), dialog.message()];
    const isAllowed = type !== 'confirm' || this.#told.delete(message);
    if (type === 'confirm' && !isAllowed) this.#refused.add(message);
    if (type !== 'beforeunload') this.#note(type, message, isAllowed);
    await (isAllowed && type !== 'prompt' ? dialog.accept() : dialog.dismiss()).catch(() => {});
  }

  /** What to tell the agent of them. */
  take(): string {
    const news = this.#news.join('\n');
    this.#news = [];
    this.#told = this.#refused;
    this.#refused = new Set();
    return news;
  }

  #note(type: string, message: string, isAllowed: boolean): void {
    const quoted = `"${firstChars(oneLine(message), longestShown)}"`;
    const news: Record<string, string> = {
      alert: `The page said in a window: ${quoted}`,
      prompt: `The page asked for a text in a window, which I cannot give: ${quoted}`,
      confirm: isAllowed
        ? `The page asked again and got a yes: ${quoted}`
        : `The page asked and got a no: ${quoted}. To say yes, I take the same step again.`,
    };
    if (this.#news.length < mostTold) this.#news.push(news[type] ?? quoted);
  }
}
