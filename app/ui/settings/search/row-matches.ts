// Marks the rows of the open settings page that hold the query's words.
import { holdsWords } from '../../../../common/text/holds-words.ts';
import './row-matches.css';
import { signal } from '@preact/signals';
import { matchRanges } from '../../../../common/text/match-ranges.ts';

const candidates = '.setting, .list-row, .group > header > h3';
const hitClass = 'set-search-hit';
/** Pages fill in as their data comes. */
const watchMs = 3000;

export const matchCount = signal(0);

let found: { content: HTMLElement; query: string; rows: Element[]; current?: Element } | undefined;

/** Marks now and while the page fills in, and brings the first match into view. Gives the function that stops watching. */
export function followMatches(content: HTMLElement, query: string): () => void {
  let scrolled = false;
  let frame = 0;
  function mark(): void {
    frame = 0;
    const current = markMatches(content, query.trim());
    if (!current || scrolled) return;
    scrolled = true;
    current.scrollIntoView({ block: 'center' });
  }
  mark();
  const observer = new MutationObserver(() => (frame ||= requestAnimationFrame(mark)));
  if (query.trim()) observer.observe(content, { childList: true, subtree: true });
  const timer = setTimeout(() => observer.disconnect(), watchMs);
  return () => {
    observer.disconnect();
    clearTimeout(timer);
    cancelAnimationFrame(frame);
  };
}

/** Whether there was a match to move to. */
export function nextMatch(): boolean {
  if (found?.rows.some((row) => !row.isConnected)) markMatches(found.content, found.query);
  if (!found?.current) return false;
  found.current = found.rows[(found.rows.indexOf(found.current) + 1) % found.rows.length];
  found.current?.scrollIntoView({ block: 'center' });
  drawMarks();
  return true;
}

export function clearMatches(): void {
  found = undefined;
  matchCount.value = 0;
  drawMarks();
}

function markMatches(content: HTMLElement, query: string): Element | undefined {
  const words = query.split(/\s+/).filter((word) => word.length >= 2);
  const isFound = ({ textContent }: Element) => holdsWords(words.join(' '), textContent);
  const rows = words.length > 0 ? [...content.querySelectorAll(candidates)].filter(isFound) : [];
  found = { content, query, rows, current: rows.find((row) => row === found?.current) ?? rows[0] };
  matchCount.value = rows.length;
  drawMarks();
  return found.current;
}

function drawMarks(): void {
  const { rows = [], current, query = '' } = found ?? {};
  if (!('Highlight' in globalThis)) {
    for (const row of document.querySelectorAll(candidates)) row.classList.toggle(hitClass, rows.includes(row));
    return;
  }
  highlight('settings-search', rows, query, 0);
  highlight('settings-search-current', current ? [current] : [], query, 1);
}

function highlight(name: string, rows: Element[], query: string, priority: number): void {
  if (rows.length === 0) {
    CSS.highlights.delete(name);
    return;
  }
  const marks = new Highlight();
  marks.priority = priority;
  for (const node of new Set(rows.flatMap(textNodes))) {
    for (const [startOffset, endOffset] of matchRanges(node.textContent ?? '', query)) {
      marks.add(new StaticRange({ startContainer: node, startOffset, endContainer: node, endOffset }));
    }
  }
  CSS.highlights.set(name, marks);
}

function textNodes(node: Node): Node[] {
  return node instanceof Text ? [node] : [...node.childNodes].flatMap(textNodes);
}
