// Runs every `*.bench.ts` of this folder, one after another; arguments pick files by a part of their name.
import { readdirSync } from 'node:fs';

const wanted = process.argv.slice(2);
const files = readdirSync(new URL('.', import.meta.url))
  .filter((file) => file.endsWith('.bench.ts'))
  .filter((file) => wanted.length === 0 || wanted.some((word) => file.includes(word)));

for (const file of files.sort()) {
  console.log(`\n${file.replace('.bench.ts', '')}`);
  const bench: { run(): Promise<void> | void } = await import(`./${file}`);
  await bench.run();
}
