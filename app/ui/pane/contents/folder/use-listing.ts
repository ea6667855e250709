import { useEffect, useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import type { PathList } from '../../../../../common/records/path.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import type { PathPlace } from '../path-place.ts';
import { pathPlaceOf, placeKey } from '../path-place.ts';
import { pollWithBackoff } from '../poll-with-backoff.ts';

/** The folder's entries as they change on disk. `onFile` hears that the path is no folder. */
export function useListing(tab: PathPlace, onFile: () => void): { listing?: PathList; error?: string } {
  const [state, setState] = useState<{ listing?: PathList; error?: string }>({});
  useEffect(() => {
    const place = pathPlaceOf(tab);
    let turn = 0;
    let last: string | undefined;

    async function fetchListing(): Promise<boolean> {
      const mine = ++turn;
      try {
        const listing = await rpc.call('files.listPath', place);
        const form = JSON.stringify(listing);
        if (mine !== turn || form === last) return false;
        last = form;
        setState({ listing });
        return true;
      } catch (error) {
        if (mine !== turn) return false;
        setState(({ listing }) => ({ listing, error: errorText(error) }));
        const askedBefore = last === 'failed';
        last = 'failed';
        const read = askedBefore ? undefined : await rpc.call('files.readPath', place).catch(() => undefined);
        if (mine === turn && read && read.state !== 'folder') onFile();
        return false;
      }
    }

    const stopPolling = fetchListing().then(() => (turn > 0 ? pollWithBackoff(fetchListing) : undefined));
    return () => {
      turn = -1;
      void stopPolling.then((stop) => stop?.());
    };
  }, [placeKey(tab)]);
  return state;
}
