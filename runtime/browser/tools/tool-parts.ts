import { is } from '../../../common/fields/is.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { ToolNeeds } from '../../tools/tool-definition.ts';
import { type BrowserPlace, type Where, wheres } from '../places/browser-place.ts';
import { OwnBrowser } from '../places/own-browser.ts';

export const tabField = { tab: is.text(84).maybe().about('Default the current tab.') };
export const placeFields = {
  ...tabField,
  where: is.oneOf(wheres).maybe().about('Default where I worked last here.'),
};
export const limitField = { limit: is.integer(1, 200).maybe() };

/** Every tool that works in a browser: on the PC where that is. */
export const ofBrowser = {
  remote: true,
  requires: 'device',
  windowArgs: ['where', 'toRef', 'toX', 'toY'],
  // The owner's tabs have their sign-ins.
  shows: ({ where = 'own' }: { where?: string }) => (where === 'own' ? 'outside' : 'private'),
} as const;
/** In a tab that is open already. */
export const inTab = {
  gate: 'web',
  web: 'tab',
  byOt: ['browser.subscribe', 'browser.pull', 'browser.navigate', 'browser.input'],
} satisfies ToolNeeds;

export interface PlaceChoice {
  tab?: string;
  where?: Where;
}

/** Where the agent wants to work, which is remembered for its next call in this chat. */
export function placeFor(context: ToolContext, choice: PlaceChoice): BrowserPlace {
  return context.services.personBrowser.placeFor(context, choice) ?? new OwnBrowser(context);
}

/** What an agent read while a person took its browser over is theirs. */
export async function readIn<Read>(
  context: ToolContext,
  choice: PlaceChoice,
  read: (place: BrowserPlace) => Promise<Read>,
): Promise<Read> {
  const place = placeFor(context, choice);
  const result = await read(place);
  place.checkHands();
  return result;
}
