import { oneLine } from '../../../common/text/cut-text.ts';
import type { Finding, StatusEntry } from '../../storage/status-entry.ts';
import { fileFindings, numberFindings, settingsFindings } from './findings/data-findings.ts';
import { engineFindings } from './findings/engine-findings.ts';
import { appFindings, bridgeFindings, meetingFindings, phoneFindings } from './findings/link-findings.ts';
import { diskFindings, memoryFindings, sandboxFindings, startFindings, voiceFindings } from './findings/pc-findings.ts';
import { checkInFindings, retryFindings } from './findings/work-findings.ts';
import type { StatusFacts } from './status-facts.ts';

export function statusEntries(facts: StatusFacts): StatusEntry[] {
  return [
    ...entriesOf('Start', facts.boot, startFindings),
    ...entriesOf('Engines & accounts', facts.engines, engineFindings),
    ...entriesOf('Memory', facts.memory, memoryFindings),
    ...entriesOf('Work waiting to retry', facts.retries, retryFindings),
    ...(facts.devices ?? []),
    ...(facts.sync ? [facts.sync] : []),
    ...entriesOf('Meeting server', facts.meeting, meetingFindings),
    ...entriesOf('Phones', facts.phones, phoneFindings),
    ...entriesOf('Connectors', facts.apps, appFindings),
    ...entriesOf('Chat bridges', facts.bridges, bridgeFindings),
    ...entriesOf('Voice', facts.voice, voiceFindings),
    ...entriesOf('Settings', facts.settings, settingsFindings),
    ...entriesOf('Open files', facts.files, fileFindings),
    ...entriesOf('Numbers', facts.numbers, numberFindings),
    ...entriesOf('Browser sandbox', facts.sandbox, sandboxFindings),
    ...entriesOf('Disk', facts.disk, diskFindings),
    ...entriesOf('Check-ins', facts.checkIns, checkInFindings),
  ];
}

/** Reasons quote outside errors, and a line break in one would pass for an entry of its own. */
function entriesOf<Fact>(part: string, fact: Fact | undefined, findings: (fact: Fact) => Finding[]): StatusEntry[] {
  return fact === undefined ? [] : findings(fact).map(([word, reason]) => ({ word, part, reason: oneLine(reason) }));
}
