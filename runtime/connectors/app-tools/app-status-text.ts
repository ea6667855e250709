import { plainSnippet } from '../../../common/text/plain-text.ts';
import { signInHint } from '../service/status-texts.ts';
import type { AppTool } from './app-tool.ts';
import { signInText } from './call-failure.ts';

/** Why the app cannot be called now. One in error is called all the same, over a new connection. */
export function appStatusText({ app, connector, host }: AppTool): string | undefined {
  const state = host.state(connector.id);
  if (!state) return `${app} is no longer in the connector files.`;
  const { status, error, connector: current } = state;
  switch (status) {
    case 'off':
      return `${app} is turned off ("disabled": true in its file).`;
    case 'waiting':
      return `${app} waits for the person to finish signing in.`;
    case 'signin':
      if (current.transport === 'mail') return `${app}: ${plainSnippet(error ?? signInHint(current), 400)}`;
      return error ? `${signInText(app)} (${plainSnippet(error, 160)})` : signInText(app);
    default:
      return undefined;
  }
}
