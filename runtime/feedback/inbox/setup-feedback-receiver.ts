import { statSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { isProjectId, isWebApiKey } from '../../../common/feedback/page-receiver.ts';
import type { Receiver } from '../../../common/feedback/receiver.ts';
import { newTeamKeyPair, teamPublicKey } from '../../../common/feedback/sealed-report.ts';
import { systemId } from '../../../common/ids.ts';
import type { ReceiverSetup } from '../../../common/methods/feedback.ts';
import { refuseHeldFile } from '../../../machine/files/held-files.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { readReceiver, receiverPath, writeReceiverFile } from '../../outside/receiver.ts';
import { receiverRecord, serviceAccountId, teamKeyId } from '../../security/secrets/team-secrets.ts';
import type { Services } from '../../services.ts';
import { parseServiceAccount } from './service-account.ts';

export interface SetupRequest {
  project: string;
  apiKey: string;
  serviceAccountPath: string;
  /** Replaces the team's key. Only builds with the new public key reach this PC then. */
  rotate?: boolean;
}

const maxKeyFileBytes = 64 * 1024;
const providerConsole = 'https://console.firebase.google.com';

/** Makes this PC of the maker's team a receiver. What a step did stays when a later one fails. */
export async function setupFeedbackReceiver(services: Services, request: SetupRequest): Promise<ReceiverSetup> {
  const { secrets, kv, clock, host, paths, log } = services;
  const { project, apiKey, serviceAccountPath, rotate = false } = request;
  if (!isProjectId(project)) {
    throwBadRequest(
      'The project id has 6–30 lower-case letters, digits or hyphens (Firebase console › Project settings).',
    );
  }
  if (!isWebApiKey(apiKey)) {
    throwBadRequest('The web API key looks wrong (Firebase console › Project settings › Web API key).');
  }
  const keyFile = readServiceAccountFile(serviceAccountPath);
  const account = parseServiceAccount(keyFile);
  if (account.project !== undefined && account.project !== project) {
    throwBadRequest(`The service account belongs to the project "${account.project}", not "${project}".`);
  }

  const hadKey = secrets.find(teamKeyId) !== undefined;
  const createdKey = !hadKey || rotate;
  const publicKey = createdKey
    ? await createTeamKey(services)
    : await teamPublicKey(await secrets.use(teamKeyId, systemId));
  await secrets.save({
    id: serviceAccountId,
    label: 'Feedback mailbox service account',
    kind: 'token',
    value: keyFile,
    tags: ['feedback'],
    description: `Fetches and deletes feedback letters in the Firebase project ${project}. No agent can read it.`,
    source: providerConsole,
  });
  const receiver: Receiver = { publicKey, project, apiKey };
  kv.set(...receiverRecord, receiver, clock.now());

  const receiverFile = host.app.packaged ? undefined : receiverPath(services);
  if (receiverFile) writeReceiverFile(receiverFile, { ...receiver, endpoint: readReceiver(services)?.endpoint });
  const rules = attempt(() => readFileSync(join(paths.resources, 'feedback', 'firestore.rules'), 'utf8')) ?? '';
  log.info('feedback receiver set up', { project, createdKey, rotated: rotate && hadKey });
  return { publicKey, project, createdKey, receiverFile, receiver, rules };
}

async function createTeamKey({ secrets }: Services): Promise<string> {
  const { publicKey, privateKey } = await newTeamKeyPair();
  await secrets.save({
    id: teamKeyId,
    label: 'Feedback team key',
    kind: 'token',
    value: privateKey,
    tags: ['feedback'],
    description: 'Opens the feedback people send to the team (Settings › Feedback › Inbox). No agent can read it.',
  });
  return publicKey;
}

function readServiceAccountFile(path: string): string {
  if (!isAbsolute(path)) throwBadRequest('Give the service account file as an absolute path.');
  refuseHeldFile(path);
  const stats = attempt(() => statSync(path));
  if (stats && stats.size > maxKeyFileBytes) throwBadRequest('The service account file is too large.');
  // Only a regular file is sure to end.
  const text = stats?.isFile() ? attempt(() => readFileSync(path, 'utf8')) : undefined;
  if (text === undefined) throw new OstrelError('not_found', 'The service account file was not found.');
  return text;
}
