import { dropUndefined } from '../../common/columns.ts';
import type { UpdateState } from '../../common/records/update-state.ts';
import type { OperationParts } from '../runtime/host/host-operations.ts';
import type { UpdateFacade } from './update-facade.ts';

/** What the runtime may ask of the updates. */
export function hostUpdates(
  facade: () => Pick<UpdateFacade, 'updateNow' | 'installFile'>,
  log: (text: string) => void,
): NonNullable<OperationParts['updates']> {
  return {
    async apply(): Promise<UpdateState> {
      const { status, version, automaticInstall, availableVersion, message, needsPassword } =
        await facade().updateNow();
      log(`update from another PC: ${status} ${availableVersion ?? ''}`.trimEnd());
      const answer = { ok: true as const, version, availableVersion, message };
      // The password can be typed at this PC only.
      const isByHand = needsPassword && ['available', 'downloading', 'downloaded'].includes(status ?? '');
      if (isByHand) return dropUndefined({ ...answer, status: 'available' as const, automaticInstall: false });
      return dropUndefined({ ...answer, status, automaticInstall });
    },
    install: (path) => facade().installFile(path),
  };
}
