import { errorText } from '../../../common/errors.ts';
import type { SecurityChange } from '../../../common/records/security-change.ts';
import type { Services } from '../../services.ts';
import { appendSecurityChanges } from '../changes/security-changes.ts';
import type { CompanyText } from './company-text.ts';
import type { FileText } from './text-files.ts';

/** The log entry, the accepted text and the file change together or not at all. */
export function writeAudited(
  { db, kv, log }: Pick<Services, 'log' | 'db' | 'kv'>,
  company: CompanyText,
  change: SecurityChange,
  { before, after }: { before: FileText; after: FileText },
): void {
  try {
    db.tx(() => {
      appendSecurityChanges(kv, [change]);
      company.accept(after);
      company.write(after);
    });
  } catch (failure) {
    try {
      if (company.onDisk() !== before) company.write(before);
    } catch (error) {
      const fields = { path: company.path, error: errorText(error) };
      log.error('security agreement could not be restored after an audit failure', fields);
    }
    throw failure;
  }
}
