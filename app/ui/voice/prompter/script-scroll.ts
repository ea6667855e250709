import { clamp } from '../../../../common/clamp.ts';
import { ScriptFollower } from './script-follower.ts';
import { placedWords, spokenWords } from './spoken-words.ts';

interface WordInText {
  word: string;
  text: Text;
  start: number;
  end: number;
}

/** A stalled frame does not make the script jump. */
const longestFrameMs = 100;
/** Where a speaker reads, as a share of the box: the followed word is kept there. */
const readingLine = 0.25;
const fastestFollowing = 160;
const highlightName = 'prompter-heard';

/** Moves a script in its box, by a chosen speed or after the words that are heard. All lengths are in pixels. */
export class ScriptScroll {
  #words: WordInText[] = [];
  #follower = new ScriptFollower([]);
  /** Below zero while a speaker is still above the reading line, as at the start. */
  #position?: number;
  #target?: number;
  #pace = 0;
  #highlight?: Highlight;

  constructor(
    private readonly box: HTMLElement,
    private readonly content: HTMLElement,
  ) {}

  /** Reads the script as it is drawn now. True when it does not fit into its box. */
  measure(): boolean {
    this.#words = wordsIn(this.content);
    const words = this.#words.map(({ word }) => word);
    if (words.join(' ') !== this.#follower.script.join(' ')) this.#follower = new ScriptFollower(words);
    const { maxHeight, paddingTop, paddingBottom } = getComputedStyle(this.box);
    const room = Number.parseFloat(maxHeight) - Number.parseFloat(paddingTop) - Number.parseFloat(paddingBottom);
    return !(this.content.offsetHeight <= room + 1);
  }

  /** True while the script follows the speaker. */
  follow(heard: string, wordsPerMinute = 0): boolean {
    const word = this.#words[this.#follower.follow(spokenWords(heard)) ?? -1];
    this.clear();
    if (!word) return false;
    const range = new Range();
    range.setStart(word.text, word.start);
    range.setEnd(word.text, word.end);
    const top = range.getBoundingClientRect().top - this.content.getBoundingClientRect().top;
    this.#target = top - readingLine * this.box.clientHeight;
    this.#pace = (wordsPerMinute / 60) * (this.content.offsetHeight / this.#words.length);
    if ('Highlight' in globalThis) {
      this.#highlight = new Highlight(range);
      CSS.highlights.set(highlightName, this.#highlight);
    }
    return true;
  }

  clear(): void {
    this.#target = undefined;
    if (this.#highlight && CSS.highlights.get(highlightName) === this.#highlight) CSS.highlights.delete(highlightName);
  }

  /** Scrolls until it is told to stop. */
  run(chosenSpeed: () => number): () => void {
    let last = performance.now();
    let frame = requestAnimationFrame(step);
    const scroll = (ms: number) => this.#scroll(ms, chosenSpeed());
    function step(now: number): void {
      scroll(clamp(now - last, 0, longestFrameMs));
      last = now;
      frame = requestAnimationFrame(step);
    }
    return () => cancelAnimationFrame(frame);
  }

  #scroll(ms: number, chosenSpeed: number): void {
    const { scrollTop, scrollHeight, clientHeight } = this.box;
    const lead = readingLine * clientHeight;
    let position = this.#position ?? -lead;
    // The browser rounds the position, so only a larger difference comes from the person's hand.
    if (Math.abs(scrollTop - Math.max(0, position)) > 2) position = scrollTop;
    const speed = this.#target === undefined ? chosenSpeed : this.#followingSpeed(this.#target - position, lead);
    this.#position = clamp(position + (speed * ms) / 1000, -lead, scrollHeight - clientHeight);
    this.box.scrollTop = this.#position;
  }

  /** It goes back only to a speaker who reads what has left the box, as after another start. */
  #followingSpeed(distance: number, lead: number): number {
    return clamp(this.#pace + distance / 3, distance < -lead ? -fastestFollowing : 0, fastestFollowing);
  }
}

function wordsIn(content: HTMLElement): WordInText[] {
  const words: WordInText[] = [];
  const texts = document.createTreeWalker(content, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    words.push(...placedWords(text.data).map((word) => ({ ...word, text })));
  }
  return words;
}
