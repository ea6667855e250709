import { readOldProfileNote } from '../../server/old-data/old-profile-note.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { takes, takesOnly } from '../schema.ts';

const rule = { agent: 'setup', secure: true } as const;

export function registerOnboardingRpc(registry: RpcRegistry): void {
  registry.add('onboarding.reset', { ...rule, params: takes('Shows the first-run cards again.') }, (_, { extras }) => {
    extras.onboarding.reset();
    return { ok: true };
  });
  registry.add(
    'onboarding.movedData',
    { ...rule, params: takesOnly('Where earlier data was set aside, if any was.') },
    (_, { services }) => ({ moved: readOldProfileNote(services.paths) ?? null }),
  );
  registry.add(
    'onboarding.start',
    { ...rule, params: takesOnly("Ends the first run and opens the Manager's chat.") },
    (_, { extras }) => extras.onboarding.start(),
  );
}
