import { writeFileSync } from 'node:fs';
import { currentManifestText, manifestFile } from './text-manifest.ts';

writeFileSync(manifestFile, currentManifestText());
