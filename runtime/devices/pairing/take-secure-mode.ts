import { switchMode } from '../../../common/security/switch-mode.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import { withChangeAuthor } from '../../security/changes/change-author.ts';
import type { Services } from '../../services.ts';

/** This PC joins a company whose agents ask first: they do so here too, until its person chooses otherwise. */
export function takeSecureMode({ settings, notifications }: Pick<Services, 'settings' | 'notifications'>): void {
  const security = securitySettings(settings.get());
  if (security.mode === 'secure') return;
  const patch = { security: switchMode(security, 'secure') };
  withChangeAuthor({ kind: 'other', name: 'Joining the company' }, patch, () => settings.update(patch));
  notifications.notify('this PC', {
    kind: 'important',
    title: 'This PC is now in Secure mode',
    body: 'The company that it joins is, too. You can change that for this PC in Settings › Security.',
    route: '#/settings/security',
  });
}
