/**
 * Fails on an import that goes up in the house that `docs/road-of-a-line.md` draws: an area of the runtime knows its own
 * storey and those below. The areas on the ground know no other one, nor the services that are built of them all.
 */
import { readFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import { projectDir } from './folders.ts';
import { projectFiles } from './project-files.ts';

const read = (file: string) => readFileSync(join(projectDir, file), 'utf8');
const drawing = /^ runtime\b.*\n([\s\S]*?)^ machine\b/m.exec(read('docs/road-of-a-line.md'))?.[1] ?? '';
/** From the top down. A line of the drawing names areas, then says what they are about. */
const storeys = drawing
  .split(/^ *─+$/m)
  .map((storey) => storey.split('\n').flatMap((line) => line.trim().split(/ {2,}/, 1)[0]?.split(/, */) ?? []))
  .map((names) => names.filter(Boolean));
const heightOf = new Map(storeys.reverse().flatMap((names, height) => names.map((name) => [name, height] as const)));

const problems: string[] = [];
for (const file of projectFiles('runtime/*/*.ts').filter((name) => !/\.test(?:-support)?\.ts$/.test(name))) {
  const area = areaOf(file);
  const height = heightOf.get(area);
  if (height === undefined) problems.push(`${area} stands on no storey of docs/road-of-a-line.md.`);
  else
    for (const [, path = ''] of read(file).matchAll(/(?:from|import)[ (]'(\.[^']+)'/g)) {
      const target = posix.join(posix.dirname(file), path);
      if (target.startsWith('runtime/') && areaOf(target) !== area && !mayKnow(height, areaOf(target)))
        problems.push(`${file} imports ${target}, which is above it or beside it on the ground.`);
    }
}
if (problems.length > 0) {
  console.error([...new Set(problems)].join('\n'));
  process.exitCode = 1;
}

function areaOf(file: string): string {
  return file.split('/')[1] ?? '';
}

/** Files of `runtime/` itself are services.ts, which is of all areas, and what starts the process. */
function mayKnow(height: number, other: string): boolean {
  return height > 0 && (other === 'services.ts' || (heightOf.get(other) ?? Infinity) <= height);
}
