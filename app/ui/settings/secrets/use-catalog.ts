import { useEffect, useMemo } from 'preact/hooks';
import type { SecretFolder } from '../../../../common/records/secret.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { together } from '../../controls/listen.ts';
import { secretGroupList, secretList } from '../../data/lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { secretEntries } from './secret-entries.ts';

const noFolder: SecretFolder = { missing: [], notices: [] };

/** What the vault and the catalog files hold, kept current while the page is shown. */
export function useCatalog() {
  const secrets = useList(secretList);
  const groups = useList(secretGroupList);
  const folder = useLoad(async () => (canCall('secrets.folder') ? rpc.call('secrets.folder') : noFolder), []);
  useEffect(() => together(rpc.on('secrets.changed', folder.reload), rpc.onOpen(folder.reload)), []);
  const { missing, notices } = folder.data ?? noFolder;
  return {
    entries: useMemo(() => secretEntries(secrets.data, groups.data, missing), [secrets.data, groups.data, missing]),
    notices,
    error: secrets.error,
    loading: secrets.loading || groups.loading || folder.loading,
    reload: () => Promise.all([secrets.reload(), groups.reload(), folder.reload()]),
  };
}
