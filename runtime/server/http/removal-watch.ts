import type { CallerScope } from '../../../common/rpc.ts';
import { guarded, type Log } from '../../../machine/log/log.ts';
import type { ExternalAgentAuth } from '../../org/external/external-agent-auth.ts';

type ScopeTest = (scope: CallerScope | undefined) => boolean;

/** Tells a transport which outside agents have lost their chat. It starts with the first of them that connects. */
export class RemovalWatch {
  #stop?: () => void;

  constructor(
    private readonly externals: ExternalAgentAuth,
    private readonly log: Log,
    private readonly onRemoved: (isRemoved: ScopeTest) => void,
  ) {}

  start(): void {
    this.#stop ??= guarded(this.log, 'external agent watch failed', () =>
      this.externals.watch(({ conversationId, memberId }) =>
        this.onRemoved(
          (scope) =>
            scope?.kind === 'external' &&
            scope.conversationId === conversationId &&
            (memberId === undefined || scope.memberId === memberId),
        ),
      ),
    );
  }

  stop(): void {
    this.#stop?.();
    this.#stop = undefined;
  }
}
