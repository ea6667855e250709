import { transports } from '../../../common/connectors/transports.ts';
import { appName, type ConnectedApp, type ConnectorStatus } from '../../../common/records/connected-app.ts';
import type { Services } from '../../services.ts';
import type { Connection, ConnectionWatch } from './connection-watch.ts';
import { personTodo } from './connection-watch.ts';

const place = '[Settings › Apps](#/settings/apps)';

export function watchApps({ apps, bus }: Pick<Services, 'apps' | 'bus'>): ConnectionWatch {
  return {
    follow: (changed) => bus.on('apps.changed', changed),
    tryAgain: (id) => apps.tryAgain(id),
    list: () =>
      apps.list().map((app) => ({
        kind: app.transport,
        id: app.id,
        name: appName(app),
        state: stateOf(app, apps.hasAnswered(app.id)),
        work: () => workOf(app),
      })),
  };
}

/** A program on this PC may be closed for weeks. Who uses an app that fails hears of it there; a mailbox is waited for. */
function stateOf({ status, transport, full }: ConnectedApp, hasAnswered: boolean): Connection['state'] {
  if (full) return 'stopped';
  const states: Record<ConnectorStatus, Connection['state']> = {
    ok: hasAnswered ? 'works' : undefined,
    signin: 'stopped',
    off: 'off',
    connecting: undefined,
    waiting: undefined,
    error: transports[transport].wakes ? 'away' : undefined,
  };
  return states[status];
}

function workOf(app: ConnectedApp) {
  const { transport, status, error, waits, full } = app;
  const name = appName(app);
  if (status === 'error') return personTodo({ title: `No mail from ${name}`, why: error, remedy: `See ${place}.` });
  if (full) {
    const remedy =
      'Letters to it soon go back to their senders. Delete large ones there, or get more room from the provider.';
    return personTodo({ title: `Make room in ${name}`, why: full, remedy });
  }
  if (waits) return personTodo({ title: `Allow ${name} again`, why: error, remedy: `It is in ${place}.` });
  return transports[transport].password
    ? personTodo({
        title: `New password for ${name}`,
        why: error,
        remedy: `Until then no mail comes in and none goes out. Press "Change password" in ${place}.`,
      })
    : personTodo({ title: `Connect ${name} again`, why: error, remedy: `Agents cannot use it until then: ${place}.` });
}
