export interface Found {
  matches: number;
  /** From 1. */
  active: number;
}

const most = 10_000;

/** Runs in a website, in a world of its own. Gives what marks a text there: a step of 0 begins anew, no text ends it. */
export function textFinder(most: number) {
  const [all, one] = ['tamsel-found', 'tamsel-found-now'];
  const unseen = 'script, style, noscript, template, textarea, select, iframe';
  const style = new CSSStyleSheet();
  style.replaceSync(`::highlight(${all}) { background: #ffe24d; color: #000 }
    ::highlight(${one}) { background: #ff9632; color: #000 }`);
  let ranges: Range[] = [];
  let active = 0;

  return {
    find(text: string, step: 1 | -1 | 0): Found {
      const before = ranges[active - 1];
      ranges = text.trim() ? this.search(text) : [];
      // The page may have changed since: it goes on from where the last one was.
      const next = ranges.findIndex((range) =>
        before
          ? range.compareBoundaryPoints(Range.START_TO_START, before) >= (step > 0 ? 1 : 0)
          : range.getBoundingClientRect().bottom > 0,
      );
      const count = ranges.length;
      const at = step < 0 ? (next < 0 ? count : next) - 1 : Math.max(next, 0);
      active = count === 0 ? 0 : ((at + count) % count) + 1;
      this.paint();
      return { matches: count, active };
    },

    search(wanted: string): Range[] {
      const { text, pieces } = this.read();
      const words = wanted.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replace(/\s+/g, '\\s+');
      const found: Range[] = [];
      let at = 0;
      for (const { index, 0: match } of text.matchAll(new RegExp(words, 'giu'))) {
        const range = document.createRange();
        const ends: [number, 'setStart' | 'setEnd'][] = [
          [index, 'setStart'],
          [index + match.length - 1, 'setEnd'],
        ];
        for (const [place, set] of ends) {
          while ((pieces[at + 1]?.at ?? Number.POSITIVE_INFINITY) <= place) at++;
          const piece = pieces[at];
          if (piece) range[set](piece.node, place - piece.at + (set === 'setEnd' ? 1 : 0));
        }
        found.push(range);
        if (found.length === most) break;
      }
      return found;
    },

    /** The words of the page in one text, in which a new block is a new line, and where each piece of it stands. */
    read() {
      const pieces: { node: Text; at: number }[] = [];
      let text = '';
      let block: Element | null = null;
      const walker = document.createTreeWalker(document, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT, (node) => {
        if (!(node instanceof Element)) return NodeFilter.FILTER_ACCEPT;
        const isSeen = !node.matches(unseen) && getComputedStyle(node).display !== 'none';
        return isSeen ? NodeFilter.FILTER_SKIP : NodeFilter.FILTER_REJECT;
      });
      for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) {
        let parent = node.parentElement;
        while (parent && /^(inline|contents)$/.test(getComputedStyle(parent).display)) parent = parent.parentElement;
        if (parent !== block) text += '\n';
        block = parent;
        pieces.push({ node, at: text.length });
        text += node.data;
      }
      return { text, pieces };
    },

    paint(): void {
      const now = ranges[active - 1];
      const others = document.adoptedStyleSheets.filter((sheet) => sheet !== style);
      document.adoptedStyleSheets = now ? [...others, style] : others;
      CSS.highlights.delete(all);
      CSS.highlights.delete(one);
      if (!now) return;
      const front = new Highlight(now);
      front.priority = 1;
      CSS.highlights.set(all, new Highlight(...ranges)).set(one, front);
      const { top, bottom, left, right } = now.getBoundingClientRect();
      if (top < 0 || left < 0 || bottom > innerHeight || right > innerWidth)
        now.startContainer.parentElement?.scrollIntoView({ block: 'center', inline: 'nearest' });
    },
  };
}

/** Marks a text in the page, and gives how many there are. */
export const findScript = (text: string, step: 1 | -1 | 0) =>
  `(globalThis.tamselFinder ??= (${textFinder})(${most})).find(${JSON.stringify(text)}, ${step})`;
