import { type AppToken, givenToken } from '../../common/app-token.ts';
import { dropUndefined } from '../../common/columns.ts';

interface RuntimeEnvironment {
  env: NodeJS.ProcessEnv;
  dataDir: string;
  /** The system's languages, the preferred one first. */
  languages: string[];
}

/** What a runtime under this desktop process starts with. */
export function runtimeEnvironment({ env, dataDir, languages }: RuntimeEnvironment): NodeJS.ProcessEnv {
  const { NODE_OPTIONS, OSTREL_PERSON_TOKEN, TAMSEL_SYSTEM_LANGUAGE, ...rest } = env;
  const language = languages[0]?.trim() || undefined;
  return dropUndefined({ ...rest, TAMSEL_DATA: dataDir, TAMSEL_SYSTEM_LANGUAGE: language });
}

/** Lets a test speak as the person. Nothing outside a test run. */
export function testPersonToken({
  OSTREL_TEST_DATA,
  OSTREL_PERSON_TOKEN = '',
}: NodeJS.ProcessEnv): AppToken | undefined {
  return OSTREL_TEST_DATA && /^[\w-]{16,128}$/.test(OSTREL_PERSON_TOKEN) ? givenToken(OSTREL_PERSON_TOKEN) : undefined;
}
