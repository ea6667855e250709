declare const passed: unique symbol;

/**
 * A text that an agent may read of the web pages in a browser. `AgentView` alone makes one of what a page says; here such
 * texts are only joined and cut.
 */
export type ToldText = string & { readonly [passed]: true };

/** Words of ours, with such texts in them. */
export function told(words: TemplateStringsArray, ...texts: (ToldText | number)[]): ToldText {
  return words.reduce((text, next, index) => text + String(texts[index - 1]) + next) as ToldText;
}

/** What is made of such texts, and of nothing else that a page says. */
export function retold<Texts extends ToldText[]>(make: (...texts: Texts) => string, ...texts: Texts): ToldText {
  return make(...texts) as ToldText;
}

export function toldLines(lines: readonly (ToldText | '' | false | undefined)[]): ToldText {
  return lines.filter(Boolean).join('\n') as ToldText;
}
