import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

/** Sends what people are told to their phones and browsers. Gives the function that ends it. */
export function forwardNotices({
  notifications,
  devices: mesh,
  bus,
  pwa: { push },
  log,
}: Pick<Services, 'notifications' | 'devices' | 'bus' | 'pwa' | 'log'>): () => void {
  mesh.hooks.relayNotice = async (notice) => void (await push.relay(notice));
  const stops = [
    notifications.addChannel((notice) => guardedAsync(log, 'web push failed', () => push.notify(notice))),
    bus.on('person.notice', ({ personId, ...notice }) => {
      void guardedAsync(log, 'push to a person failed', () => push.notify(notice, personId), { personId });
    }),
  ];
  return () => {
    mesh.hooks.relayNotice = undefined;
    for (const stop of stops) stop();
  };
}
