import type { InputCommand } from '../../../common/browser/input-commands.ts';
import { requireOnSite } from '../../../common/browser/shown-site.ts';
import { asObject, asText } from '../../../common/json.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';

/** Fails where a press or a key would go to a frame of another site, which the page may have brought along. */
export async function requireOwnFrames(
  page: DevtoolsSession,
  { method, params }: InputCommand,
  site: string,
): Promise<void> {
  if (['mouseMoved', 'mouseReleased', 'keyUp'].includes(asText(params.type))) return;
  const frames = page.all().flatMap((session) => session.worlds.frames.map((id) => ({ session, id })));
  const foreign = frames.filter(({ session, id }) => id !== page.mainFrame && urlHost(session.siteOf(id)) !== site);
  if (foreign.length === 0) return;
  const found =
    method === 'Input.dispatchMouseEvent'
      ? [await frameAt(page, Number(params.x), Number(params.y))]
      : // One that doesn't answer may be the one that has the keyboard.
        await Promise.all(
          foreign.map(({ session, id }) =>
            session.inWorld('document.hasFocus()', { frame: id }).then(
              (has) => (has ? id : ''),
              () => id,
            ),
          ),
        );
  const hit = foreign.find(({ id }) => found.includes(id));
  if (hit) requireOnSite(hit.session.siteOf(hit.id), site);
}

async function frameAt(page: DevtoolsSession, left: number, top: number): Promise<string> {
  const { pageX = 0, pageY = 0 } = asObject((await page.send('Page.getLayoutMetrics')).cssLayoutViewport);
  const at = { x: Math.round(left + Number(pageX)), y: Math.round(top + Number(pageY)) };
  const { backendNodeId, frameId } = await page.send('DOM.getNodeForLocation', at);
  const { node } = await page.send('DOM.describeNode', { backendNodeId });
  return asText(asObject(node).frameId) || asText(frameId);
}
