import { copyFile, mkdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { deferred } from '../../../../common/deferred.ts';
import { asText } from '../../../../common/json.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import type { BrowserPipe } from '../../chromium/browser-pipe.ts';
import type { WebDownload } from '../../web-tabs.ts';

interface Parts {
  /** Where a download lies until it is whole. */
  folder: string;
  /** The tab that a file belongs to which a frame asked for. */
  tabOf(frame: string): Promise<WebDownload['tab']>;
  onDownload(download: WebDownload): string | undefined;
}

interface Running {
  path: string;
  end(how: 'saved' | 'failed'): void;
}

/**
 * The browser saves under names of its own; each file moves to its place once it is whole. Gives what says whether any is
 * still on its way.
 */
export async function saveDownloads(pipe: BrowserPipe, { folder, tabOf, onDownload }: Parts): Promise<() => boolean> {
  const running = new Map<string, Running>();
  // What a killed browser left.
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });

  const begin = async (guid: string, frame: string, name: string) => {
    const tab = await tabOf(frame);
    const done = deferred<'saved' | 'failed'>();
    const path = onDownload({ tab, name, done: done.promise });
    if (path) running.set(guid, { path, end: done.resolve });
    else await pipe.call('Browser.cancelDownload', { guid });
  };
  const finish = async (guid: string, isWhole: boolean) => {
    const from = join(folder, guid);
    const download = running.get(guid);
    running.delete(guid);
    const isSaved = isWhole && download !== undefined && (await moved(from, download.path));
    if (!isSaved) await rm(from, { force: true }).catch(() => {});
    download?.end(isSaved ? 'saved' : 'failed');
  };
  // A small file is whole before anybody has said where it goes.
  const steps = new SerialQueue();
  const inTurn = (step: () => Promise<void>) => void steps.run(step).catch(() => {});
  pipe.on('Browser.downloadWillBegin', ({ guid, frameId, suggestedFilename }) =>
    inTurn(() => begin(asText(guid), asText(frameId), asText(suggestedFilename))),
  );
  pipe.on('Browser.downloadProgress', ({ guid, state }) => {
    if (state !== 'inProgress') inTurn(() => finish(asText(guid), state === 'completed'));
  });
  void pipe.ended.then(() => inTurn(async () => void [...running.values()].map(({ end }) => end('failed'))));
  await pipe.call('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  });
  return () => running.size > 0;
}

async function moved(from: string, to: string): Promise<boolean> {
  return rename(from, to).then(
    () => true,
    // It may lie on another disk.
    () =>
      copyFile(from, to).then(
        () => rm(from, { force: true }).then(() => true),
        () => false,
      ),
  );
}
