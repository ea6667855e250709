// Names and titles come from people, their devices and outside. These functions keep them from passing for anything else.
import { oneLine } from './cut-text.ts';

const unseen = /[\p{Default_Ignorable_Code_Point}\u2800]/gu;
/** What the header of a line is made of, in whatever width. */
const headerSigns = /[[\]"·•‧∙⋅［］＂\p{Cc}]|[#＃](?=\s*\d)/gu;

/** A title within quotation marks of a header. Of the header itself it can repeat nothing. */
export function titleInHeader(title: string): string {
  return oneLine(title.replace(unseen, '').replace(headerSigns, ' '));
}

/** A name in a header, where whatever stands in parentheses is said by the app. */
export function nameInHeader(name: string): string {
  return titleInHeader(name.replace(/[()（）]/g, ' '));
}

/** The same for names that differ in capitals, blanks or invisible characters alone. Empty where nothing can be seen. */
export function nameKey(name: string): string {
  return nameInHeader(name).normalize('NFKC').toLowerCase().replace(/\s/g, '');
}
