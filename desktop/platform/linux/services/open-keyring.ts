import { Variant } from '@jellybrick/dbus-next';
import { deferred } from '../../../../common/deferred.ts';
import type { Bus, Place } from './bus.ts';

const secrets: Place = {
  name: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.Secret.Service',
};
const nothing = '/';

/**
 * Has the system ask the person for the password of a keyring that is shut, or of a new one: where signing in to the
 * desktop makes none, there is none to keep anything in. The package that reads it would ask too, but wait for good for
 * a keyring that ends meanwhile, and keep this process from ending.
 */
export async function openKeyring(bus: Bus): Promise<void> {
  const [usual] = await bus.call(secrets, 'ReadAlias', 's', 'default');
  const named = { 'org.freedesktop.Secret.Collection.Label': new Variant('s', 'Default keyring') };
  const [, question] =
    usual === nothing
      ? await bus.call(secrets, 'CreateCollection', 'a{sv}s', named, 'default')
      : await bus.call(secrets, 'Unlock', 'ao', [usual]);
  if (question !== nothing)
    await ask(bus, { ...secrets, path: String(question), interface: 'org.freedesktop.Secret.Prompt' });
}

async function ask(bus: Bus, prompt: Place): Promise<void> {
  const isOpen = deferred<boolean>();
  const stops = [
    await bus.listen(prompt, (_, [isDismissed]) => isOpen.resolve(isDismissed === false)),
    await bus.onEnd(prompt.name, () => isOpen.resolve(false)),
  ];
  try {
    await bus.call(prompt, 'Prompt', 's', '');
    if (!(await isOpen.promise)) throw new Error('The keyring stays shut.');
  } finally {
    for (const stop of stops) stop();
  }
}
