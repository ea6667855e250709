import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { effectiveSecurity } from '../../../../common/security/effective-security.ts';
import type { Services } from '../../../services.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { agreementText } from './agreement-text.ts';

export function securitySection(services: Services, userName: string, agentId: string): string {
  const { settings, paths, securityTexts } = services;
  const write = () =>
    agreementText({
      security: effectiveSecurity(settings.get()),
      name: userName,
      folder: (mode) => join(paths.data, dataEntries.security, mode),
      text: (mode, topic) => securityTexts.text(mode, topic, agentId),
    });
  return attempt(write) ?? '';
}
