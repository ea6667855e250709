import type { ElementFacts } from '../../../common/browser/element-facts.ts';
import { asText } from '../../../common/json.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { baseDomain, urlHost } from '../../../common/web-hosts.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';

const mostFrames = 20;
const mostInFrame = 2000;
const frameMs = 500;

/** Many shops have the bill, or the card, in a frame. `others`: of another site. */
export async function wordsInFrames(
  cdp: DevtoolsSession,
  { url, address }: Pick<ElementFacts, 'url' | 'address'>,
): Promise<{ others: string[]; own: string[] }> {
  const siteOf = (address: string) => baseDomain(urlHost(address));
  const frames = cdp.all().flatMap((session) => session.worlds.frames.map((frame) => ({ session, frame })));
  const read = async (isOther: boolean) => {
    const words: string[] = [];
    const some = frames.filter(({ session, frame }) => {
      const at = session.worlds.urlOf(frame);
      return at !== address && isOther === !['', siteOf(url)].includes(siteOf(at));
    });
    const readOne = async ({ session, frame }: (typeof frames)[number]) => {
      words.push(asText(await session.inWorld(`document.body.innerText.slice(0, ${mostInFrame})`, { frame })));
    };
    await Promise.all(some.slice(0, mostFrames).map((one) => waitAtMost(frameMs, readOne(one)).catch(() => {})));
    return words.filter(Boolean);
  };
  const [others, own] = await Promise.all([read(true), read(false)]);
  return { others, own };
}
