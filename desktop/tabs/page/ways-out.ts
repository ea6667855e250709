/**
 * What a way out does with a page that holds something the person has not sent yet.
 * - "lost": they have been asked, or there is no time for it.
 * - "rests": nobody wants the page gone, so it stays. That goes for all that its address would not bring back.
 * - "refused": it stays where the site would ask, and whoever wanted it gone is told so.
 * - "asks": the person decides where the site would ask them.
 * - "asks of all": the same for whatever its address would not bring back, since they expect it to be there again.
 */
type Verdict = 'lost' | 'rests' | 'refused' | 'asks' | 'asks of all';

/** Every way by which the app takes a page away. Where a page is led elsewhere instead, the browser itself asks. */
export const waysOut = {
  /** The site has asked before. */
  'tab closed': 'lost',
  'tab closed elsewhere': 'lost',
  /** Which the person has left alone. */
  'agent closes its own tab': 'lost',
  /** Nothing is left of it. */
  'page ended': 'lost',
  /** The session ends, or the company goes with all its data. */
  'app must end': 'lost',
  /** Its question was asked before the runtime stopped. */
  'update installs': 'lost',
  'memory is short': 'rests',
  'nobody looks': 'rests',
  'window closed': 'rests',
  'update by itself': 'rests',
  'agent closes tab': 'refused',
  quit: 'asks',
  update: 'asks of all',
} as const satisfies Record<string, Verdict>;

export type WayOut = keyof typeof waysOut;

/** The ways of some verdicts. */
export type WaysThat<Known extends Verdict> = {
  [Way in WayOut]: (typeof waysOut)[Way] extends Known ? Way : never;
}[WayOut];
