import { join } from 'node:path';

type Named = { id: string };

export function speechModelsDir(dataDir: string): string {
  return join(dataDir, 'models', 'speech');
}

export function speechModelDir(dataDir: string, { id }: Named): string {
  return join(speechModelsDir(dataDir), id);
}

/** The download, kept between tries so that it resumes. */
export function speechModelPartPath(dataDir: string, { id }: Named): string {
  return join(speechModelsDir(dataDir), `.${id}.part`);
}

export function speechModelUnpackDir(dataDir: string, { id }: Named): string {
  return join(speechModelsDir(dataDir), `.${id}.unpack`);
}
