import type { elementName } from './element-name.ts';

export type ThingWords = ReturnType<typeof thingWords>;

/** By which words a person tells the things on a page apart. Runs in the page. */
export function thingWords(nameOf: typeof elementName) {
  const longest = 400;
  const rows = 'tr, li, article, [role=row], [role=listitem], [role=option], [role=article], [role=treeitem]';
  const silent = 'script, style, noscript, template';
  /** These say how things stand, not what they are. */
  const news = 'time, output, [role=status], [role=timer], [role=alert], [role=log], [aria-live]';
  const written = 'input, textarea, select, [contenteditable]:not([contenteditable=false])';
  const pressed = `button, summary, a:not([href]), a[href^="#"], a[href^="javascript:"], [role=button], [role=checkbox],
    [role=switch], [role=radio], [role=tab], ${written}`;
  const named = `a, label, option, [role=link], [role=option], [role^=menuitem], [role=treeitem], ${pressed}`;

  const timesIn = (language: string) =>
    (['long', 'short', 'narrow'] as const).flatMap((style) => {
      const format = new Intl.RelativeTimeFormat(language, { numeric: 'auto', style });
      const units = ['second', 'minute', 'hour', 'day', 'week', 'month', 'year'] as const;
      return units.flatMap((unit) => [0, -1, -2, -5].map((ago) => format.format(ago, unit)));
    });
  const lettersOf = (text: string): string[] => text.toLowerCase().match(/\p{L}+/gu) ?? [];
  let times: Set<string> | undefined;
  const timeWords = () => {
    const { lang } = document.documentElement;
    const languages = ['en', navigator.language, /^[a-z]{2}(-[a-z]{2})?$/i.test(lang) ? lang : 'en'];
    times ??= new Set(lettersOf(['just', ...[...new Set(languages)].flatMap(timesIn)].join(' ')));
    return times;
  };
  /** Without numbers, and without what says how long ago something was. */
  const wordsOf = (text: string) => lettersOf(text).filter((word) => !timeWords().has(word));
  /** What is left when "5 minutes ago" has become "6 minutes ago". */
  const withoutTimes = (text: string) => {
    const parts: string[] = text.toLowerCase().match(/\p{L}+|\p{N}+/gu) ?? [];
    const isTime = (part?: string) => part !== undefined && timeWords().has(part);
    return parts.filter((part, at) => !isTime(part) && !(/\p{N}/u.test(part) && isTime(parts[at + 1]))).join(' ');
  };

  const nameNow = (element: Element) => {
    const name = nameOf(element).replace(/\s+/g, ' ').trim();
    // Many a search field shows one example after another.
    const isExample = element.matches('input') && name === element.getAttribute('placeholder')?.trim();
    return isExample ? '' : name.slice(0, longest);
  };

  /**
   * The text of an element and of each within it, but for rows in it, which may be folded away, and the names of buttons,
   * which change as they are pressed. Where there is nothing else, those stand for it.
   */
  const readIn = (top: Element, most = longest) => {
    const texts = new Map<Element, string>();
    const read = (element: Element) => {
      let [text, inRows, labels] = ['', '', ''];
      for (const node of [...(element.shadowRoot?.childNodes ?? []), ...element.childNodes]) {
        if (node instanceof Text && text.length < most) text += ` ${node.data}`;
        if (!(node instanceof Element) || node.matches(silent)) continue;
        const inner = read(node);
        if (node.matches(news)) continue;
        if (node.matches(pressed)) labels += ` ${nameNow(node)}`;
        else {
          if (node.matches(rows)) inRows += ` ${inner.text}`;
          else if (text.length < most) text += ` ${inner.text}`;
          inRows += ` ${inner.inRows}`;
          labels += ` ${inner.labels}`;
        }
      }
      const cut = (part: string) => part.replace(/\s+/g, ' ').trim().slice(0, most);
      const words = { text: cut(text), inRows: cut(inRows), labels: cut(labels) };
      texts.set(element, words.text || words.inRows || words.labels);
      return words;
    };
    return { texts, words: read(top) };
  };

  return {
    longest,
    rows,
    nameNow,
    withoutTimes,
    textsIn: (top: Element) => readIn(top).texts,
    textNow: (element: Element, most?: number) => readIn(element, most).texts.get(element) ?? '',
    /** With the rows and buttons in it. */
    allNow: (element: Element) => Object.values(readIn(element, 10 * longest).words).join(' '),
    hasText: (element: Element) => readIn(element).words.text !== '',
    isNamed: (element: Element) => element.matches(named),
    isWritten: (element: Element) => element.matches(written),
    areSame: (one: string, other: string) => one === other || wordsOf(one).join(' ') === wordsOf(other).join(' '),
    ownWords(text: string, others: readonly string[]): string[] {
      const taken = new Set(others.flatMap(wordsOf));
      return wordsOf(text).filter((word) => !taken.has(word));
    },
    /** What has come beside them, such as a hint, makes nothing another thing. */
    areIn(before: string, now: string) {
      const there = new Set(wordsOf(now));
      return before === now || wordsOf(before).every((word) => there.has(word));
    },
  };
}
