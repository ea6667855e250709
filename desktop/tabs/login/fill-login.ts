import { throwUnavailable } from '../../../common/errors.ts';
import { fillLogin as fillInPage } from '../../../common/in-page/fill-login.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { asObject, asText } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import type { WebTab } from '../../platform/web-tabs.ts';
import type { RuntimeClient } from '../../runtime/runtime-client.ts';

const readMs = 10 * secondMs;
const world = 'ostrel-login';
const hasMoved = 'The page changed before the login was filled.';

interface Wish {
  login: string;
  /** The page that the person saw when they chose. */
  url: string;
}

/** Types a login of the company into the page. Its values never pass the app's page. */
export async function fillLogin(
  { login: id, url: chosenFor }: Wish,
  tab: WebTab,
  rpc: Pick<RuntimeClient, 'call'>,
): Promise<void> {
  const page = tab.state.gone ? undefined : tryParseUrl(tab.state.url);
  if (!page || !/^https?:$/.test(page.protocol)) throwUnavailable('This page cannot be filled.');
  // A page may put more into its address than the runtime takes.
  const url = `${page.origin}/`;
  if (tryParseUrl(chosenFor)?.origin !== page.origin) throwUnavailable(hasMoved);
  const login = await rpc
    .call('secrets.fillLogin', { id, url }, readMs)
    .catch(() => throwUnavailable('The login could not be read.'));
  tab.focus();
  const script = pageScript(fillInPage, { ...login, origin: page.origin });
  const filled = await runInPage(tab, script).catch(() => null);
  if (filled === null) throwUnavailable(hasMoved);
  if (!Array.isArray(filled) || filled.length === 0) throwUnavailable('No login field on this page.');
}

/** In a world of its own, where the page's scripts neither see it nor stand in its way. */
async function runInPage({ devtools }: WebTab, expression: string): Promise<unknown> {
  const { frameTree } = await devtools.call('Page.getFrameTree');
  const frameId = asText(asObject(asObject(frameTree).frame).id);
  const { executionContextId } = await devtools.call('Page.createIsolatedWorld', { frameId, worldName: world });
  const answer = await devtools.call('Runtime.evaluate', {
    expression,
    contextId: executionContextId,
    returnByValue: true,
    userGesture: true,
  });
  if (answer.exceptionDetails) throw new Error('The page refused the login.');
  return asObject(answer.result).value;
}
