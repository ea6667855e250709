import { listText } from '../text/present-texts.ts';
import { type Receiver, toldOf } from './crossings.ts';

/** For the person who lets a device in, or changes whose it is. `it`: "Their PC", say. */
export function whatItGets(receiver: Receiver, it: string): string {
  const things = toldOf(receiver);
  if (receiver === 'ownPc') return `${it} will have everything of yours, ${things[0]} too`;
  if (receiver === 'partnersPc') return `${it} will have all that is yours: ${listText(things)}`;
  if (receiver === 'furtherPc') return `${it} will have all of your ${listText(things)}`;
  return `${it} gets ${listText(things)}`;
}

/** For the person whose PC joins. `leader`: who owns the company, or whose further PC it is. */
export function whatJoiningShares(receiver: Receiver, leader: string): string {
  const things = toldOf(receiver === 'colleaguesPc' ? 'company' : receiver);
  if (receiver === 'colleaguesPc') return `${leader} gets ${listText(things)}`;
  if (receiver === 'furtherPc') return `It will have all of ${leader}’s ${listText(things)}`;
  const theirs =
    receiver === 'ownPc' ? `everything of ${leader}, ${things[0]} too` : `all that is ${leader}’s: ${listText(things)}`;
  return `This PC will have ${theirs}, and ${leader}’s PCs the same from here`;
}
