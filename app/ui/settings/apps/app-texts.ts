import type { ConnectedApp } from '../../../../common/records/connected-app.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { agentRecords } from '../../data/organisation.ts';

const statusWords: Record<ConnectedApp['status'], string> = {
  ok: 'Connected',
  connecting: 'Connecting…',
  waiting: 'Waiting for the sign-in in your browser',
  signin: 'Needs a sign-in',
  error: 'Not connected',
  off: 'Off',
};

export function toolCount({ tools }: ConnectedApp): string {
  return countOf(tools, 'tool');
}

/** What the app gives, or why it does not. */
export function appState(app: ConnectedApp): string {
  if (app.waits) return 'Waits until you allow it';
  if (app.status !== 'ok') return app.error || statusWords[app.status];
  if (app.full) return `${app.full} Delete letters there, or get more room from the provider.`;
  const { name } = agentRecords.get(app.newMailWakes ?? '') ?? {};
  return name ? `New mail wakes ${name} · ${toolCount(app)}` : toolCount(app);
}

type AppAction = 'test' | 'connect' | 'page' | 'allow';

/** What the row's button does. */
export function appAction({ status, signInUrl, waits }: ConnectedApp): AppAction | undefined {
  if (waits) return 'allow';
  if (status === 'off') return undefined;
  if (status === 'ok' || status === 'connecting') return 'test';
  return status === 'waiting' && signInUrl ? 'page' : 'connect';
}

export const actionLabels: Record<AppAction, string> = {
  test: 'Test',
  connect: 'Connect again',
  page: 'Sign-in page',
  allow: 'Allow…',
};
