import type { SecuritySettings } from '../../../../common/security/security-settings.ts';
import type { FileScope } from '../../../security/gate/file-scope.ts';

/** A live search also opens any address that the model names, unasked. A cached one reaches no site. */
export function codexSearchMode({ web, write }: FileScope | SecuritySettings): 'live' | 'cached' | 'disabled' {
  if (web === 'yes') return 'live';
  // Without its sandbox, Codex makes a cached search live.
  return web === 'ask' || write === 'all' ? 'disabled' : 'cached';
}
