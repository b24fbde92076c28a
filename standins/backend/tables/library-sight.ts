/**
 * An item that stands on its own shows to all, to its owner, to its project, through a share that made no copy, and to
 * whoever sees an item on its board.
 */
const standalone = (alias: string) => `${alias}.payload ->> '$.branch_kind' IN ('built_in', 'standard')
  OR ${alias}.payload ->> '$.owner_user_id' = :member
  OR ${alias}.project_id IN (SELECT value FROM json_each(:projects))
  OR ${alias}.id IN (SELECT card.payload ->> '$.branch_id' FROM records card
    WHERE card.collection = 'workflow_cards' AND card.workflow_id IN (SELECT value FROM json_each(:workflows)))
  OR EXISTS (SELECT 1 FROM records share WHERE share.collection = 'library_shares'
    AND share.payload ->> '$.branch_id' = ${alias}.id AND share.payload ->> '$.recipient_user_id' = :member
    AND share.payload ->> '$.status' = 'accepted' AND share.payload ->> '$.copied_branch_id' IS NULL)`;

/** The steps of a workflow template show with it. */
export const seesBranch = (alias: string) => `${standalone(alias)}
  OR EXISTS (SELECT 1 FROM records container WHERE container.collection = 'library_branches'
    AND container.id = ${alias}.payload ->> '$.container_branch_id' AND (${standalone('container')}))`;
