import { useEffect, useState } from 'preact/hooks';
import type { DetectionReport } from '../../../../../common/records/detection-report.ts';
import { accountList } from '../../../data/models.ts';
import { preferences } from '../../../data/settings.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

/** What this PC has for reaching models. */
export interface Detection {
  report?: DetectionReport;
  /** The first look has ended, well or not. */
  scanned: boolean;
  scan(force?: boolean): Promise<void>;
}

export function useDetection(): Detection {
  const [report, setReport] = useState<DetectionReport>();
  const [scanned, setScanned] = useState(false);
  const accountIds = accountList.value
    .map(({ id }) => id)
    .sort()
    .join();

  async function scan(force = false): Promise<void> {
    await rpc.call('accounts.detect', { force }).then(setReport, () => {});
    setScanned(true);
    // Accounts and models that change come as events.
    if (force) await rpc.call('models.list', { refresh: true }).catch(() => {});
  }

  useEffect(() => void scan(), [accountIds, preferences.value.declinedLogins?.join()]);
  return { report, scanned, scan };
}
