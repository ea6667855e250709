import { OstrelError } from '../../../common/errors.ts';
import type { LinkRole } from '../link-role.ts';

export type PeerHandler = (params: unknown, callerDeviceId: string, signal: AbortSignal) => unknown;

interface PeerMethod {
  handler: PeerHandler;
  roles: ReadonlySet<LinkRole>;
  /** An older PC may call it too: its link carries nothing but its update. */
  floor: boolean;
}

const refusals: Partial<Record<LinkRole, string>> = {
  employee: "An employee's PC does not run tools on this PC.",
};
const refusal = 'This link does not run that method on this PC.';

/** Which linked PCs may call what on this one. */
export class PeerMethodRoles {
  readonly #methods = new Map<string, PeerMethod>();

  register(
    name: string,
    handler: PeerHandler,
    roles: readonly LinkRole[] = ['ceo', 'employer'],
    { floor = false }: { floor?: boolean } = {},
  ): void {
    this.#methods.set(name, { handler, roles: new Set(roles), floor });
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
    if (!method || method.roles.has(role)) return method?.handler;
    return refuseWith(new OstrelError('forbidden', refusals[role] ?? refusal));
  }
}

function refuseWith(error: OstrelError): PeerHandler {
  return () => {
    throw error;
  };
}
