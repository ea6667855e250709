import { existsSync, mkdirSync, rmdirSync, symlinkSync, unlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import { forgetOpened, lossOfCompany, lostCompanyText } from '../../../machine/companies/opened-companies.ts';
import { isThere } from '../../../machine/files/is-there.ts';
import type { Shell } from '../../platform/shell.ts';
import { dataFile } from '../data-folder/data-schema.ts';
import type { Run } from '../start-app.ts';

const buttons = ['Choose it…', 'Begin a new company', 'Quit'];
const begins = 1;
const quits = 2;
const nobodyAsked = -1;

/** A company that was opened before never makes way for an empty one by itself. Whether the start goes on. */
export async function askForLostCompany({ start, given, place }: Run): Promise<boolean> {
  const { dataDir, testData } = place;
  const machine = { platform: process.platform, env: start.env, home: homedir() };
  const leadsNowhere = isThere(dataDir) && !existsSync(dataDir);
  const loss = testData ? undefined : lossOfCompany(dataDir, machine);
  if (!leadsNowhere && (!loss || loss === 'emptied')) return true;
  if (given.background) throw new Error(lostCompanyText(dataDir));

  const shell = await start.openShell(dataDir, () => {});
  try {
    const said = await askWhere(shell, dataDir);
    if (!said) return false;
    if (leadsNowhere) unlinkSync(dataDir);
    if (said.folder) linkTo(said.folder, dataDir);
    else forgetOpened(dataDir, machine);
    return true;
  } finally {
    await shell.close();
  }
}

/** The folder in which the company is now, or none for a new one; nothing when the person leaves it at that. */
async function askWhere({ services: { dialogs } }: Shell, dataDir: string): Promise<{ folder?: string } | undefined> {
  let detail = `Connect its disk and open Tamsel again, or choose the folder where it is now. It was here: ${dataDir}`;
  for (;;) {
    const message = 'Your company’s folder is missing';
    const pressed = await dialogs.ask({
      title: 'Tamsel',
      message,
      detail,
      buttons,
      cancel: quits,
      unasked: nobodyAsked,
    });
    if (pressed === nobodyAsked) throw new Error(lostCompanyText(dataDir));
    if (pressed === quits) return undefined;
    if (pressed === begins) return {};
    const [folder] = await dialogs.choose({ kind: 'folder', title: 'Choose your company’s folder' });
    if (folder && existsSync(dataFile(folder))) return { folder };
    if (folder) detail = `There is no company in ${folder}. Choose the folder that was here: ${dataDir}`;
  }
}

function linkTo(folder: string, dataDir: string): void {
  // What is left of the place of a disk.
  if (isThere(dataDir)) rmdirSync(dataDir);
  mkdirSync(dirname(dataDir), { recursive: true });
  symlinkSync(folder, dataDir, 'junction');
}
