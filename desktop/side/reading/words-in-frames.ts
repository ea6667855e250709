import { asText } from '../../../common/json.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { baseDomain, urlHost } from '../../../common/web-hosts.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';

const mostFrames = 20;
const mostInFrame = 2000;
const frameMs = 500;

/** Many shops have the bill, or the card, in a frame of another site. */
export async function wordsInFrames(cdp: DevtoolsSession, page: string): Promise<string> {
  const siteOf = (address: string) => baseDomain(urlHost(address));
  const frames = cdp.all().flatMap((session) => session.worlds.frames.map((frame) => ({ session, frame })));
  const others = frames.filter(({ session, frame }) => {
    return !['', siteOf(page)].includes(siteOf(session.worlds.urlOf(frame)));
  });
  const words: string[] = [];
  const read = async ({ session, frame }: (typeof frames)[number]) => {
    words.push(asText(await session.inWorld(`document.body.innerText.slice(0, ${mostInFrame})`, { frame })));
  };
  await Promise.all(others.slice(0, mostFrames).map((one) => waitAtMost(frameMs, read(one)).catch(() => {})));
  return words.join(' ');
}
