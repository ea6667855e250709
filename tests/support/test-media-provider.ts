import { onTestFinished } from 'vitest';
import { MediaProvider } from '../../fakes/media-provider/media-provider.ts';

/** A scripted media provider that closes with the test. An account takes its `baseUrl` and `key`. */
export async function testMediaProvider(): Promise<MediaProvider> {
  const provider = await MediaProvider.start();
  onTestFinished(() => provider.close());
  return provider;
}
