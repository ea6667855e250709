import { dirname, join, resolve } from 'node:path';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { furtherCompanies, usualFolder } from '../../../machine/companies/company-folders.ts';
import type { LaunchWords } from './launch-words.ts';

export interface StartPlace {
  /** The company's folder. */
  dataDir: string;
  company: string | null;
  /** Missing in a test run, which knows of no other company. */
  companies?: AppFacts['companies'];
  testData?: string;
}

interface Machine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  home: string;
}

/** Nothing when the words name no possible company. */
export function startPlace({ company, data }: LaunchWords, machine: Machine): StartPlace | undefined {
  const { OSTREL_TEST_DATA } = machine.env;
  if (OSTREL_TEST_DATA) {
    const testData = resolve(OSTREL_TEST_DATA);
    return { dataDir: testData, company: null, testData };
  }
  if (company === undefined) return undefined;
  const first = data ?? usualFolder(machine);
  const dir = join(dirname(first), furtherCompanies);
  return { dataDir: company === null ? first : join(dir, company), company, companies: { first, dir } };
}
