import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

/** Sends what people are told to their phones and browsers. Gives the function that ends it. */
export function forwardNotices({
  notifications,
  devices: mesh,
  bus,
  pwa: { push },
  pcs,
  log,
}: Pick<Services, 'notifications' | 'devices' | 'bus' | 'pwa' | 'pcs' | 'log'>): () => void {
  mesh.hooks.relayNotice = async (notice) => void (await push.relay(notice));
  const stops = [
    notifications.addChannel((notice) => guardedAsync(log, 'web push failed', () => push.notify(notice, pcs.person()))),
    bus.on('person.notice', ({ personId, notOnPhones, ...notice }) => {
      if (notOnPhones) return;
      const tell = () => Promise.all([push.notify(notice, personId), push.relay(notice, personId)]);
      void guardedAsync(log, 'push to a person failed', tell, { personId });
    }),
  ];
  return () => {
    mesh.hooks.relayNotice = undefined;
    for (const stop of stops) stop();
  };
}
