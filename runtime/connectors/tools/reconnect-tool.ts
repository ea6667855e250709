import { errorText } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import type { ConnectedApp } from '../../../common/records/connected-app.ts';
import { countOf, cutText } from '../../../common/text/cut-text.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult, textResult } from '../../tools/tool-result.ts';
import { inOwnTurn } from '../../visibility/colleague-turn.ts';

export const reconnectTool = defineTool({
  name: 'apps.reconnect',
  description:
    'Connects a connected app or mailbox again: a mailbox logs in afresh (after its password was fixed or a refused login); an MCP server that needs a sign-in opens its page for the person.',
  fields: {
    id: is
      .text(24)
      .schema({ minLength: 1 })
      .maybe()
      .about('The app id (app.<id>.*); default the only one that needs it.'),
  },
  category: 'account',
  does: 'changes',
  shows: 'inside',
  needs: { gate: 'accounts', byOt: ['apps.reconnect'] },
  refusedNow: inOwnTurn(({ services }, { id }) => {
    const picked = pickConnector(services.apps.list(), id);
    return typeof picked === 'string' ? picked : undefined;
  }),
  describe: ({ id }) =>
    reversibleEffect(id ? `Reconnect ${id}` : 'Reconnect a connected app', id ? `app://${id}` : 'apps'),
  async run({ id }, { services: { apps } }) {
    const picked = pickConnector(apps.list(), id);
    if (typeof picked === 'string') return errorResult(picked);
    try {
      return reconnectResult(await apps.reconnect(picked.id));
    } catch (error) {
      return errorResult(`${picked.name} could not be reconnected: ${cutText(errorText(error), 200)}`);
    }
  },
});

/** A text says why none was picked. */
function pickConnector(apps: readonly ConnectedApp[], id: string | undefined): ConnectedApp | string {
  const listed = (some: readonly ConnectedApp[]) => some.map((app) => `${app.id} (${app.status})`).join(', ');
  if (id) {
    return apps.find((app) => app.id === id) ?? `No connector "${id}". Connectors: ${listed(apps) || 'none'}`;
  }
  const needy = apps.filter(({ status }) => status === 'signin' || status === 'error');
  const [first, second] = needy;
  if (!first) return 'No connector needs reconnecting right now.';
  return second ? `Several connectors need it – name one with id: ${listed(needy)}` : first;
}

function reconnectResult({ id, name, status, tools, error }: ConnectedApp) {
  const label = `${name} (${id})`;
  switch (status) {
    case 'ok':
      return textResult(`${label} is connected again${tools > 0 ? ` – ${countOf(tools, 'tool')}` : ''}.`);
    case 'waiting':
      // The page's address would lose its one-time codes on the way to a model, and lead nowhere.
      return textResult(
        `${label} waits for the person to finish the sign-in. Its page is open in the browser of this PC, and Settings › Apps opens it again.`,
      );
    case 'connecting':
      return textResult(`${label} is connecting; ot call apps.list or a call of its tools shows the result.`);
    default:
      return errorResult(`${label} is still not connected (${status})${error ? `: ${error}` : '.'}`);
  }
}
