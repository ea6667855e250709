import { attempt } from '../../../../common/attempt.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Services } from '../../../services.ts';
import { type FolderWatch, watchFolder } from '../../../storage/watcher/watch-folder.ts';

/** A CLI writes its files in several steps. */
const restMs = 500;

/** Where an account's login lies, and under which names. */
export interface LoginFolder {
  folder: string;
  names: readonly string[];
}

/** Tells of each account whose login files change. Gives the function that ends this. */
export function watchLogins(
  { accounts, bus }: Pick<Services, 'accounts' | 'bus'>,
  folderOf: (account: Account) => LoginFolder | undefined,
  changed: (accountId: string) => void,
): () => void {
  const watches = new Map<string, { folder: string; watch: FolderWatch }>();
  const waiting = new Map<string, NodeJS.Timeout>();

  const end = (id: string) => {
    watches.get(id)?.watch.close();
    watches.delete(id);
  };
  const soon = (id: string) => {
    if (waiting.has(id)) return;
    const tell = () => {
      waiting.delete(id);
      changed(id);
    };
    waiting.set(id, setTimeout(tell, restMs).unref());
  };
  const follow = (account: Account) => {
    const { id } = account;
    const place = folderOf(account);
    if (watches.has(id) && watches.get(id)?.folder === place?.folder) return;
    end(id);
    if (!place) return;
    const { folder, names } = place;
    const notice = (path?: string) => {
      if (path === undefined || names.some((name) => path.startsWith(name))) soon(id);
    };
    // It may not be there yet: the account is looked at again when it changes.
    const watch = attempt(() => watchFolder(folder, false, { notice, error: () => end(id) }));
    if (watch) watches.set(id, { folder, watch });
  };

  for (const account of accounts.list()) follow(account);
  const stops = [
    bus.on('account.upserted', (account) => {
      follow(account);
      if (folderOf(account)) changed(account.id);
    }),
    bus.on('account.removed', ({ id }) => end(id)),
  ];
  return () => {
    for (const stop of stops) stop();
    for (const id of [...watches.keys()]) end(id);
    for (const timer of waiting.values()) clearTimeout(timer);
  };
}
