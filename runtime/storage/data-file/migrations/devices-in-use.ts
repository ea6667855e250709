/**
 * Until now all devices that the company lists as this person's were open to their things. Those that were in use here stay
 * so: on a member's PC they would be asked about, one after the other, and shut out until then.
 */
export const devicesInUse = `
INSERT OR IGNORE INTO kv (ns, key, value, updated_at)
SELECT 'numbers', 'claimed', json_group_array(public_key), max(last_seen_at) FROM devices
WHERE self = 0 AND user_n = (SELECT user_n FROM devices WHERE self = 1)
  AND revoked_at IS NULL AND last_seen_at IS NOT NULL AND public_key <> ''
  AND iif(json_valid(allow), coalesce(allow ->> 'personId', allow ->> 'joinedAs'), NULL) IS NULL
HAVING count(*) > 0;
`;
