// Preloaded into a runtime: the power fails at its rename number KILL_AT of a restore's files.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const { renameSync } = fs;
let renames = 0;
fs.renameSync = (from, to) => {
  if (from.includes('restored.part') && ++renames === Number(process.env.KILL_AT)) process.kill(process.pid, 'SIGKILL');
  renameSync(from, to);
};
syncBuiltinESMExports();
