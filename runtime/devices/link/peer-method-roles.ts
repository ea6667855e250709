import type { LinkRole } from '../../../common/devices/link-role.ts';
import { OstrelError } from '../../../common/errors.ts';
import { type PeerMethod, peerRights } from '../company/company-rights.ts';

export type PeerHandler = (params: unknown, callerDeviceId: string, signal: AbortSignal) => unknown;

interface Registered {
  handler: PeerHandler;
  roles: readonly LinkRole[];
  /** An older PC may call it too: its link carries nothing but its update. */
  floor: boolean;
}

const refusals: Partial<Record<LinkRole, string>> = {
  employee: "An employee's PC does not run tools on this PC.",
};
const refusal = 'This link does not run that method on this PC.';

/** What answers the calls of linked PCs, as far as their rights go. */
export class PeerMethodRoles {
  readonly #methods = new Map<string, Registered>();

  register(name: PeerMethod, handler: PeerHandler, { floor = false }: { floor?: boolean } = {}): void {
    this.#methods.set(name, { handler, roles: peerRights[name].callers, floor });
  }

  /** For calls to this very device. */
  own(name: string): PeerHandler | undefined {
    return this.#methods.get(name)?.handler;
  }

  isFloor(name: string): boolean {
    return this.#methods.get(name)?.floor ?? false;
  }

  /** What answers a caller of this role; nothing for an unknown method. `onlyFloor` says why the others are closed. */
  resolve(name: string, role: LinkRole, onlyFloor?: OstrelError): PeerHandler | undefined {
    const method = this.#methods.get(name);
    if (onlyFloor && !method?.floor) return refuseWith(onlyFloor);
    if (!method || method.roles.includes(role)) return method?.handler;
    return refuseWith(new OstrelError('forbidden', refusals[role] ?? refusal));
  }
}

function refuseWith(error: OstrelError): PeerHandler {
  return () => {
    throw error;
  };
}
