import { minuteMs } from '../../../common/time/durations.ts';
import { runInstallScript } from './run-install-script.ts';

interface ElevatedStep {
  /** Of this process, which the install script started with administrator rights. */
  args: string[];
  /** Missing where there is no broker to set up. */
  script?: string;
  exe: string;
  run?: typeof runInstallScript;
}

const limitMs = 10 * minuteMs;
const failed = 1;

export const elevatedWord = '--broker-elevated';
const accountWord = '--user-sid=';

/** Gives the exit code of the process, which does nothing else. */
export async function runElevatedStep({ args, script, exe, run = runInstallScript }: ElevatedStep): Promise<number> {
  const account = args.find((arg) => arg.startsWith(accountWord))?.slice(accountWord.length) ?? '';
  if (!script || !/^S-1-\d+(-\d+)+$/.test(account)) return failed;
  const end = await run(script, ['-Elevated', '-UserSid', account, '-AppExe', exe], { limitMs });
  return 'code' in end ? end.code : failed;
}
