import { mkdirSync, rmSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { throwUnavailable } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { freeCompanyId } from '../../../machine/companies/companies.ts';
import { backupFolderOf } from '../../backup/backup-manifest.ts';
import { checkBackup } from '../../backup/check-backup.ts';
import { stageRestore } from '../../backup/restore/restore-marker.ts';
import type { Handler } from '../registrar.ts';

export const importCompany: Handler<'companies.import'> = async ({ path }, { services }) => {
  const { host, paths, clock, log } = services;
  if (!isAbsolute(path)) rejectParam('path', 'an absolute path');
  const { companies } = host.app;
  if (!host.openCompany || !companies) throwUnavailable('Companies are imported only in the desktop app.');
  const from = backupFolderOf(path);
  const placeOf = (id: string) => join(companies.dir, id);
  const wanted = placeOf(freeCompanyId(companies.dir));
  await checkBackup({ ...paths, data: wanted, workspace: join(wanted, 'workspace') }, from);

  // Another import may have taken the id meanwhile.
  const id = freeCompanyId(companies.dir);
  mkdirSync(companies.dir, { recursive: true, mode: 0o700 });
  mkdirSync(placeOf(id), { mode: 0o700 });
  try {
    stageRestore(placeOf(id), from, clock.now(), { copy: true });
  } catch (error) {
    rmSync(placeOf(id), { recursive: true, force: true });
    throw error;
  }
  log.info('company import staged', { id, from });
  await host.openCompany({ id });
  return { ok: true, id };
};
