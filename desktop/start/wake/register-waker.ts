import { rmSync } from 'node:fs';
import { join, win32 } from 'node:path';
import { errorText } from '../../../common/errors.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';

interface WakerContext {
  platform: NodeJS.Platform;
  packaged: boolean;
  testMode: boolean;
  localAppData?: string;
  exe: string;
  script?: string;
  helper?: string;
  dataDir: string;
  args: string[];
  log(line: string): void;
}

/** On Windows, where one helper looks after all companies of an account: tells it of this one. */
export function registerWaker(on: boolean, context: WakerContext): 'written' | 'removed' | 'skipped' {
  const { platform, packaged, testMode, localAppData, exe, script, helper, dataDir, args, log } = context;
  if (platform !== 'win32' || !packaged || testMode || !localAppData) return 'skipped';
  const key = sha256Hex(win32.resolve(dataDir).toLowerCase()).slice(0, 16);
  const place = join(localAppData, 'Tamsel Waker', `${key}.json`);
  const writes = on && script !== undefined;
  try {
    if (!writes) {
      rmSync(place, { force: true });
      return 'removed';
    }
    const record = { v: 1, exe, script, data: dataDir, args, ...(helper && { helper }) };
    writeFileAtomic(place, `${JSON.stringify(record)}\n`);
    return 'written';
  } catch (error) {
    log(`waker registration not ${writes ? 'written' : 'removed'}: ${errorText(error)}`);
    return 'skipped';
  }
}
