import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import { firstLine } from '../../../common/text/cut-text.ts';
import { siteHost } from '../../net/sites.ts';
import type { Services } from '../../services.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import type { TakeoverEnd } from './browser-takeovers.ts';

type Needed = Pick<Services, 'secrets' | 'wakes' | 'runs' | 'log'>;

const notes: Record<TakeoverEnd['reason'], string> = {
  hand_back: 'The person handed my browser back. I take a new browser.snapshot before I go on.',
  closed: 'My browser closed while the person had it. I open the page again with browser.open, then go on.',
  left: 'The person had my browser and has not looked at it for ten minutes, so I have it back. They may have stopped halfway: I take a new browser.snapshot and ask them where something is missing.',
};
const othersText = (name: string) =>
  ` It was ${name}: what I send, pay or sign in with on that page, the owner is asked about first.`;
const keptText = ' The password they signed in with is now in the vault (secrets.list).';

/** What the person signed in with goes to the vault, and the agent goes on where it last used its browser. */
export async function afterTakeover(services: Needed, end: TakeoverEnd): Promise<void> {
  const { agentId, wake, reason, context } = end;
  const kept = await keepPasswords(services, end);
  if (!wake || !context) return;
  const { conversationId, taskId, runId } = context;
  const note = notes[reason] + (end.by ? othersText(end.by) : '') + (kept > 0 ? keptText : '');
  try {
    services.wakes.wake({
      agentId,
      reason: taskId ? 'task' : conversationId ? 'message' : 'event',
      conversationId,
      taskId,
      coalesceKey: `browser-takeover:${agentId}`,
      note,
      wokenBy: wordsOfTurn(services, runId),
    });
  } catch (error) {
    services.log.debug('browser takeover wake failed', { agentId, error: firstLine(errorText(error)) });
  }
}

async function keepPasswords({ secrets, log }: Needed, { agentId, passwords }: TakeoverEnd): Promise<number> {
  let count = 0;
  try {
    for (const { host, value } of passwords) {
      const site = attempt(() => siteHost(host));
      const known = site && { label: `${site} password`, source: site, value };
      if (!known || (await secrets.storedAs({ ...known, isPassword: true })).length > 0) continue;
      await secrets.save({
        ...known,
        kind: 'password',
        createdBy: agentId,
        description: `Password the person entered on ${site} while they had your browser.`,
      });
      count++;
    }
  } catch (error) {
    log.warn('passwords from a browser takeover not kept', { agentId, error: firstLine(errorText(error)) });
    return 0;
  }
  if (count > 0) log.info('passwords from a browser takeover kept in the vault', { agentId, count });
  return count;
}
