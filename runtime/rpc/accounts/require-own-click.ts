import { OstrelError } from '../../../common/errors.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';

/** `action` opens the sentence of the refusal. */
export function requireOwnClick({ scope }: RpcContext, action: string): void {
  if (isOwnWindowOrDevice(scope)) return;
  throw new OstrelError(
    'forbidden',
    `${action} is the person's own click – an agent or a script cannot do it for them.`,
  );
}
