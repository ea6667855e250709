import { ifBuilt } from '../not-built.ts';
import type { Services } from '../server/services.ts';

/** For texts on their way to an agent: a vault that cannot be read must not stop the turn. */
export function redactQuietly({ secrets }: Pick<Services, 'secrets'>, text: string): string {
  try {
    return ifBuilt(secrets)?.redact(text) ?? text;
  } catch {
    return text;
  }
}
