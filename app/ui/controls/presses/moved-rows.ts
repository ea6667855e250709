// A finger hovers over nothing, so for it the page remembers when the rows moved that hold an answer.

const rows = '[data-answers]';
const noticeablePx = 8;

interface Place {
  top: number;
  movedAt: number;
}

let places = new Map<Element, Place>();
let measuring = false;

export function watchRows(): void {
  new MutationObserver(measureSoon).observe(document.body, { childList: true, characterData: true, subtree: true });
}

/** True as well for a row that has just come in among others. */
export function hasJustMoved(control: Element | null, withinMs: number): boolean {
  const row = control?.closest(rows);
  const place = row && places.get(row);
  return place ? performance.now() - place.movedAt < withinMs : false;
}

function measureSoon(): void {
  if (measuring) return;
  measuring = true;
  requestAnimationFrame(() => {
    measuring = false;
    const now = performance.now();
    const shown = [...document.querySelectorAll<HTMLElement>(rows)];
    const isNewList = !shown.some((row) => places.has(row));
    places = new Map(
      shown.map((row) => {
        const [top, old] = [topOf(row), places.get(row)];
        const moved = old ? Math.abs(old.top - top) >= noticeablePx : !isNewList;
        return [row, { top, movedAt: moved ? now : (old?.movedAt ?? -Infinity) }];
      }),
    );
  });
}

/** Within what scrolls, since a person who scrolls sees the rows move. */
function topOf(row: HTMLElement): number {
  let top = 0;
  for (let part: Element | null = row; part instanceof HTMLElement; part = part.offsetParent) top += part.offsetTop;
  return top;
}
