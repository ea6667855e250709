/** Stands unseen in the title of each of our pages: of a browser's window, others are told little more than its title. */
export const ownPageMark = '\u2063';

/** Whether a browser's window, by its title, shows a page of ours, or the tools that reach into a page of this PC. */
export function showsOwnPage(title: string): boolean {
  return title.includes(ownPageMark) || /^DevTools - (?:127\.0\.0\.1|localhost|\[::1\])\b/.test(title);
}

/** What the settings and questions call the program of our own windows, and whatever browser shows our page. */
export const ownProgram = 'tamsel';
