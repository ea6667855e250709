import { rm } from 'node:fs/promises';
import { OstrelError } from '../../../../common/errors.ts';
import { providerName } from '../../../../common/models/providers.ts';
import type { Account } from '../../../../common/records/account.ts';
import { cliConfigDir } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import type { Outside } from '../../../outside/outside.ts';
import { acpAgentSpec } from './acp-agents.ts';

export async function deleteAcpSession(outside: Outside, account: Account, id: string): Promise<string> {
  const filesOf = acpAgentSpec(account.provider)?.sessionFiles;
  const configDir = cliConfigDir(account, outside);
  if (typeof filesOf !== 'function' || !configDir) {
    throw new OstrelError('unavailable', `It is not known where ${providerName(account.provider)} keeps its sessions.`);
  }
  // It becomes part of paths.
  if (!/^[\w-]{8,}$/.test(id)) return 'missing';
  const paths = await filesOf(configDir, id);
  for (const path of paths) await rm(path, { recursive: true, force: true });
  return 'deleted';
}
