import { addColumns } from './add-columns.ts';

/** When somebody was in a chat before stood in its settings, of which linked PCs keep one version. */
export const memberMoves = `
${addColumns('members', 'moves TEXT')}
UPDATE members SET moves = (SELECT json_group_array(move.value * iif(move.key = 1, -1, 1))
    FROM conversations c, json_each(c.settings, '$.stays."' || member_id || '"') AS stay, json_each(stay.value) AS move
    WHERE c.id = conversation_id)
  WHERE conversation_id IN (SELECT id FROM conversations WHERE json_valid(settings) AND settings -> '$.stays' IS NOT NULL);
UPDATE members SET moves = NULL WHERE moves = '[]';
UPDATE conversations SET settings = json_remove(settings, '$.stays')
  WHERE json_valid(settings) AND settings -> '$.stays' IS NOT NULL;
`;
