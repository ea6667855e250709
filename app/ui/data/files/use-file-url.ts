import { useEffect, useState } from 'preact/hooks';
import { together } from '../../controls/listen.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { fileObjectUrl, fileProgress, holdFileUrl } from './file-urls.ts';

interface FileUrl {
  url?: string;
  /** A `FileTooLarge`, or the failure of the read. */
  error?: unknown;
  progress?: number;
}

/** The address of a stored file for as long as the view shows it. A failed read is tried again when the link is back. */
export function useFileUrl(id: string | undefined, limit?: number): FileUrl {
  const [state, setState] = useState<FileUrl & { id?: string }>({});
  useEffect(() => {
    if (!id) return undefined;
    let shown = true;
    const load = () =>
      fileObjectUrl(id, limit).then(
        (url) => shown && setState({ id, url }),
        (error) => shown && setState({ id, error }),
      );
    void load();
    return together(holdFileUrl(id), rpc.onOpen(load), () => (shown = false));
  }, [id, limit]);
  return id ? { ...(state.id === id && state), progress: fileProgress.get(id) } : {};
}
