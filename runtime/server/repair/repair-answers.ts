import type { ParamsOf, Result } from '../../../common/methods/methods.ts';
import type { repairMethods } from '../../../common/methods/repair.ts';
import type { RepairMode } from './repair-mode.ts';

export type RepairMethod = keyof typeof repairMethods;

export type RepairAnswers = {
  [Name in RepairMethod]: (
    repair: RepairMode,
    params: ParamsOf<Name>,
    signal: AbortSignal,
  ) => Result<Name> | Promise<Result<Name>>;
};

const ok = () => ({ ok: true }) as const;

/** They need nothing of a company, so that they answer also where none came up. */
export const repairAnswers: RepairAnswers = {
  'repair.state': (repair) => repair.state(),
  'repair.retry': (repair) => repair.retry().then(ok),
  'repair.restore': async (repair, { id }) => ({ ok: true, kept: await repair.restore(id) }),
  'repair.restoreBackup': (repair, { path }) => repair.restoreBackup(path).then(ok),
  'repair.chooseWorkspace': (repair, { folder }) => repair.chooseWorkspace(folder).then(ok),
  'repair.releases': (repair, { page }, signal) => repair.releases(page, signal),
  'repair.download': (repair, { version, asset }) => repair.download(version, asset),
  'repair.openWithNewKey': (repair) => repair.openWithNewKey().then(ok),
  'repair.startFresh': (repair, { folder }) => repair.startFresh(folder).then(ok),
  'repair.exportData': (repair, _, signal) => repair.exportData(signal),
  'repair.diagnostics': (repair) => repair.diagnostics(),
};
