import { useEffect, useState } from 'preact/hooks';
import { backoffDelay, backoffTable } from '../../../../../common/backoff.ts';
import { errorText } from '../../../../../common/errors.ts';
import { pathBaseName } from '../../../../../common/paths/pc-path.ts';
import type { PathEntry } from '../../../../../common/records/path.ts';
import type { StoredFile } from '../../../../../common/records/stored-file.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { errorDetails } from '../../../foundation/link/rpc-error.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { chooseMedia, takeMediaChoice } from '../open-tabs.ts';
import { pathPlaceOf } from '../path-place.ts';
import { pollWithBackoff } from '../poll-with-backoff.ts';

interface MediaFile {
  file?: StoredFile;
  error?: string;
  /** The path does not exist; these may have been meant. */
  near?: PathEntry[];
  /** Showing it would store a copy where every agent can read it, which only the person may decide. */
  closed?: boolean;
  /** Of the path's content, read before the file was stored. */
  stamp?: string;
}

/** The stored record of a media tab's file. A path's file is stored for it. */
export function useMediaFile({ fileId, path = '', device }: PanelTab<'media'>): MediaFile & { allow(): void } {
  const [state, setState] = useState<MediaFile>({});
  const [retries, setRetries] = useState(0);
  const place = pathPlaceOf({ path, device });
  const retry = () => setRetries((count) => count + 1);

  async function load(): Promise<MediaFile> {
    try {
      if (fileId) return { file: await rpc.call('files.get', { id: fileId }) };
      const { stamp } = (await rpc.call('files.readPath', place).catch(() => undefined)) ?? {};
      const file = await rpc.call('files.uploadPath', { ...place, unasked: !takeMediaChoice(place) });
      // The store knows a content by the first name it came with.
      return { file: { ...file, name: pathBaseName(path) }, stamp };
    } catch (error) {
      const read = fileId ? undefined : await rpc.call('files.readPath', place).catch(() => undefined);
      if (read?.state === 'missing') return { near: read.near ?? [] };
      return errorDetails(error).closedToAgents ? { closed: true } : { error: errorText(error) };
    }
  }

  useEffect(() => {
    let shown = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    void load().then((loaded) => {
      if (!shown) return;
      setState(loaded);
      if (loaded.error && device) timer = setTimeout(retry, backoffDelay(retries + 1, backoffTable.link));
    });
    return () => {
      shown = false;
      clearTimeout(timer);
    };
  }, [fileId, path, device, retries]);
  const { stamp } = state;
  useEffect(() => {
    if (!stamp) return;
    return pollWithBackoff(async () => {
      const isNew = (await rpc.call('files.readPath', { ...place, since: stamp })).state !== 'same';
      if (isNew) retry();
      return isNew;
    });
  }, [stamp]);
  // A choice made while the file was on screen caused no read.
  useEffect(() => () => void takeMediaChoice(place), []);
  useEffect(() => (state.error ? rpc.onOpen(retry) : undefined), [state.error]);

  return {
    ...state,
    allow() {
      chooseMedia(place);
      setState({});
      retry();
    },
  };
}
