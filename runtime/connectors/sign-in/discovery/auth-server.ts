import { OstrelError } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { parseSafeUrl } from '../../../net/outgoing/safe-url.ts';
import { OAuthUnsupported } from '../../mcp/mcp-errors.ts';
import { type Reader, readDocument, shortStrings } from './read-document.ts';

/** A server where the person signs in, by its own account. */
export interface AuthServer {
  issuer: string;
  authorizationEndpoint: string;
  tokenEndpoint: string;
  registrationEndpoint?: string;
  revocationEndpoint?: string;
  scopesSupported?: string[];
  grantTypesSupported?: string[];
  authMethodsSupported?: string[];
  /** Its answers name it. */
  issParameter: boolean;
  /** It takes the address of a published document as a client id. */
  clientIdMetadataDocument: boolean;
}

/** Nothing when the issuer publishes no details. */
export async function readAuthServer(reader: Reader, issuer: string): Promise<AuthServer | undefined> {
  const document = await readDocument(reader, detailAddresses(issuer));
  if (!document) return undefined;
  if (document.issuer !== issuer) refuse("The app's sign-in server did not identify itself correctly.");
  const endpoint = (name: string) => parseSafeUrl(document[name], reader.reach)?.href;
  const needed = (name: string) => endpoint(name) ?? insecureAddress();
  const server = {
    issuer,
    authorizationEndpoint: needed('authorization_endpoint'),
    tokenEndpoint: needed('token_endpoint'),
    registrationEndpoint: document.registration_endpoint === undefined ? undefined : needed('registration_endpoint'),
    revocationEndpoint: endpoint('revocation_endpoint'),
  };
  if (!shortStrings(document.code_challenge_methods_supported)?.includes('S256')) {
    refuse("The app's sign-in server does not support a secure sign-in (PKCE).");
  }
  const lacks = (list: string, word: string) => shortStrings(document[list])?.includes(word) === false;
  if (lacks('response_types_supported', 'code') || lacks('grant_types_supported', 'authorization_code')) {
    throw new OAuthUnsupported();
  }
  return { ...server, ...abilities(document) };
}

function abilities(document: JsonObject) {
  return {
    scopesSupported: shortStrings(document.scopes_supported),
    grantTypesSupported: shortStrings(document.grant_types_supported),
    authMethodsSupported: shortStrings(document.token_endpoint_auth_methods_supported),
    issParameter: document.authorization_response_iss_parameter_supported === true,
    clientIdMetadataDocument: document.client_id_metadata_document_supported === true,
  };
}

function detailAddresses(issuer: string): string[] {
  const { origin, pathname } = new URL(issuer);
  const path = withoutEnd(pathname, /\//);
  const addresses = ['oauth-authorization-server', 'openid-configuration'].map(
    (name) => `${origin}/.well-known/${name}${path}`,
  );
  return path ? [...addresses, `${origin}${path}/.well-known/openid-configuration`] : addresses;
}

export function insecureAddress(): never {
  refuse("The app's sign-in server does not use a secure address.");
}

function refuse(message: string): never {
  throw new OstrelError('forbidden', message);
}
