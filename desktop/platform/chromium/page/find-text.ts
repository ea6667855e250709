export interface Found {
  matches: number;
  /** From 1. */
  active: number;
}

/** 0 begins anew. */
export type FindStep = 1 | -1 | 0;

const most = 10_000;

/** Runs in each frame of a website, in a world of its own. `mark` marks a text there, and `go` takes the person to it. */
export function textFinder(most: number) {
  const [all, one] = ['tamsel-found', 'tamsel-found-now'];
  const unseen = 'script, style, noscript, template, textarea, select, iframe';
  const style = new CSSStyleSheet();
  style.replaceSync(`::highlight(${all}) { background: #ffe24d; color: #000 }
    ::highlight(${one}) { background: #ff9632; color: #000 }`);
  let ranges: Range[] = [];
  /** Where each of them begins in the text of the page. */
  let places: number[] = [];
  let active = 0;
  let last: { node: Node; offset: number; place: number } | undefined;

  return {
    /** Gives how many there are; no text ends it. */
    mark(text: string): number {
      const { text: whole, pieces } = this.read();
      // The page may have changed since: it goes on from where the last one was.
      const piece = last && pieces.find(({ node }) => node === last?.node);
      if (last && piece) last.place = piece.at + last.offset;
      [ranges, places] = [[], []];
      if (text.trim()) this.search(text, whole, pieces);
      else last = undefined;
      active = 0;
      this.paint();
      return ranges.length;
    },

    /** Gives which of them is the current one now; 0 when none follows in this frame. `enters`: from another frame. */
    go(step: 1 | -1 | 0, enters: boolean): number {
      const from = last?.place;
      const isAhead = (place: number, at: number) =>
        from === undefined
          ? (ranges[at]?.getBoundingClientRect().bottom ?? 0) > 0
          : step > 0
            ? place > from
            : place >= from;
      const next = places.findIndex(isAhead);
      if (enters) active = step < 0 ? ranges.length : 1;
      else if (step < 0) active = next < 0 ? ranges.length : next;
      else active = next < 0 && step === 0 ? 1 : next + 1;
      const now = ranges[active - 1];
      if (now) last = { node: now.startContainer, offset: now.startOffset, place: places[active - 1] ?? 0 };
      this.paint();
      return active;
    },

    search(wanted: string, text: string, pieces: { node: Text; at: number }[]): void {
      const words = wanted.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replace(/\s+/g, '\\s+');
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
        ranges.push(range);
        places.push(index);
        if (ranges.length === most) break;
      }
    },

    /** The words of the page in one text, in which a new block is a new line, and where each piece of it stands. */
    read() {
      const pieces: { node: Text; at: number }[] = [];
      let text = '';
      let block: Element | null = null;
      const above = ({ parentNode }: Node) => (parentNode instanceof ShadowRoot ? parentNode.host : parentNode);
      const waiting: Node[] = document.documentElement ? [document.documentElement] : [];
      for (let node = waiting.pop(); node; node = waiting.pop()) {
        if (node instanceof Text) {
          let parent = above(node);
          while (parent instanceof Element && /^(inline|contents)$/.test(getComputedStyle(parent).display))
            parent = above(parent);
          if (parent !== block) text += '\n';
          block = parent instanceof Element ? parent : null;
          pieces.push({ node, at: text.length });
          text += node.data;
        } else if (node instanceof Element && !node.matches(unseen) && getComputedStyle(node).display !== 'none') {
          // As it is shown: a web component has its words within, and others at its slots.
          const given = node instanceof HTMLSlotElement ? node.assignedNodes() : [];
          const inner = given.length > 0 ? given : [...(node.shadowRoot ?? node).childNodes];
          for (const child of inner.reverse()) waiting.push(child);
        }
      }
      return { text, pieces };
    },

    paint(): void {
      const others = document.adoptedStyleSheets.filter((sheet) => sheet !== style);
      document.adoptedStyleSheets = ranges.length > 0 ? [...others, style] : others;
      CSS.highlights.delete(all);
      CSS.highlights.delete(one);
      if (ranges.length > 0) CSS.highlights.set(all, new Highlight(...ranges));
      const now = ranges[active - 1];
      if (!now) return;
      const front = new Highlight(now);
      front.priority = 1;
      CSS.highlights.set(one, front);
      const { top, bottom, left, right } = now.getBoundingClientRect();
      // A frame may itself be out of sight.
      if (self !== parent || top < 0 || left < 0 || bottom > innerHeight || right > innerWidth)
        now.startContainer.parentElement?.scrollIntoView({ block: 'center', inline: 'nearest' });
    },
  };
}

const finder = `(globalThis.tamselFinder ??= (${textFinder})(${most}))`;

export const markScript = (text: string) => `${finder}.mark(${JSON.stringify(text)})`;
export const goScript = (step: FindStep, enters: boolean) => `${finder}.go(${step}, ${enters})`;
