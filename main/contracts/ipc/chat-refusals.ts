/** What a member reads when a chat cannot go on; each belongs to the failure code of the same name. */
export const CONNECTOR_NOT_READY_MESSAGE =
  "This connector is new and isn't ready yet. It will be ready when the work that's running now finishes. Then send your message again.";
/**
 * The window accepts at most MAX_IPC_MESSAGE_LENGTH characters, which is 256. This sentence has
 * 147, so a longer wording has to be counted first.
 */
export const MODEL_NOT_READY_MESSAGE =
  "This model was just added or changed and isn't ready yet. It will be ready when the work that's running now finishes. Then send your message again.";
export const SKILL_NOT_READY_MESSAGE =
  "A skill that this message uses is new or has changed, and isn't on this computer yet. Send your message again in a moment.";
/**
 * Unlike the refusals above, this one does not ask for the message to be sent again, since waiting
 * does not change which models the chat can use.
 */
export const ENGINE_LOCKED_MESSAGE =
  "This chat can't use that model. Models from your Claude or ChatGPT plan can't be mixed with other models in the same chat. To use that model, start a new chat.";
export const PLAN_UNAVAILABLE_MESSAGE =
  "This chat runs on your Claude or ChatGPT plan, which isn't ready on this computer. Sign in again in Settings › AI plans, or start a new chat.";
export const PLAN_UNSUPPORTED_MESSAGE =
  "This chat's plan tool can't go back to that message. Go back to the message that started that turn instead.";
/**
 * Belongs to the code "project-folder-missing"; the member has to link the folder before the chat
 * can go on.
 */
export const PROJECT_FOLDER_MISSING_MESSAGE =
  "This project's folder isn't on this computer. Link it from the project's Files page.";
