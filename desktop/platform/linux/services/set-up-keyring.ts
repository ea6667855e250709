import { Variant } from '@jellybrick/dbus-next';
import { deferred } from '../../../../common/deferred.ts';
import type { Bus, Place } from './bus.ts';

const secrets: Place = {
  name: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.Secret.Service',
};
const nothing = '/';

/** Where signing in to the desktop makes no keyring, there is none to keep anything in until a person sets its password. */
export async function setUpKeyring(bus: Bus): Promise<void> {
  const [usual] = await bus.call(secrets, 'ReadAlias', 's', 'default');
  if (usual !== nothing) return;
  const named = { 'org.freedesktop.Secret.Collection.Label': new Variant('s', 'Default keyring') };
  const [, question] = await bus.call(secrets, 'CreateCollection', 'a{sv}s', named, 'default');
  if (question === nothing) return;
  const prompt: Place = { ...secrets, path: String(question), interface: 'org.freedesktop.Secret.Prompt' };
  const answered = deferred<void>();
  const stop = await bus.listen(prompt, () => answered.resolve());
  try {
    await bus.call(prompt, 'Prompt', 's', '');
    await answered.promise;
  } finally {
    stop();
  }
}
