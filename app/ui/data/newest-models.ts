import { useEffect } from 'preact/hooks';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

/** For whoever is about to choose one. What has changed comes as an event. */
export function useNewestModels(isChoosing = true): void {
  useEffect(() => {
    if (isChoosing && canCall('models.list')) rpc.call('models.list', { look: true }).catch(() => {});
  }, [isChoosing]);
}
