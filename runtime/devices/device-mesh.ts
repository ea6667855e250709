import type { SentNotice } from '../../common/notices.ts';

/** What the runtime needs of the links to other devices so far. The mesh itself is not built yet. */
export interface DeviceMesh {
  /** Pushes a notice to the owner's devices that are linked to other PCs. */
  relayNotice(notice: SentNotice): Promise<void>;
}
