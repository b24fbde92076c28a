/*
 * Reserves a storage place for a file that a connector will send. The description of the file is
 * validated, passed to one remote procedure, and answered with the bucket, path and expiry of the
 * reservation. The content is not uploaded here; the caller does that with what it gets back.
 */
import { z } from 'zod';
import {
  CONNECTOR_OUTGOING_FILE_MAX_BYTES,
  connectorOutgoingFileNameSchema,
  connectorOutgoingMimeTypeSchema,
} from '../contracts/agents/connector-files.ts';
import { UuidSchema } from '../contracts/values/identifiers.ts';
import { ContentHashSchema, StorageObjectKeySchema } from '../contracts/values/text-forms.ts';
import { OffsetDateTimeSchema } from '../contracts/values/times.ts';
import { checkedReply, invalidArgument } from './shared/replies.ts';
import type { RepositoryTransport } from './shared/transport.ts';

const CONNECTOR_OUTGOING_FILES_BUCKET = 'connector-outgoing-files';

/**
 * An empty file is allowed, as the size may be 0; the upper bound is shared with the connector
 * contracts.
 */
const FileSchema = z.object({
  organizationId: UuidSchema,
  serverId: UuidSchema,
  fileName: connectorOutgoingFileNameSchema,
  mimeType: connectorOutgoingMimeTypeSchema,
  byteSize: z.int().min(0).max(CONNECTOR_OUTGOING_FILE_MAX_BYTES),
  sha256: ContentHashSchema,
});

/**
 * The reply must fit exactly: an extra field, another bucket or a control character in the path
 * makes it malformed. The path is refused and not cleaned up, since a changed path would no longer
 * be the reserved one.
 */
const ReservationSchema = z
  .strictObject({
    fileId: UuidSchema,
    bucketId: z.literal(CONNECTOR_OUTGOING_FILES_BUCKET),
    objectPath: StorageObjectKeySchema.refine((path) => !/\p{Cc}/u.test(path), 'invalid_object_path'),
    expiresAt: OffsetDateTimeSchema,
  })
  .readonly();

/** A file that a connector is about to send out. */
type ConnectorOutgoingFile = z.input<typeof FileSchema>;
export type ConnectorFileReservation = z.infer<typeof ReservationSchema>;

/** Gives files a place in the cloud, from where hosted connectors send them on. */
export class ConnectorOutgoingFilesRepository {
  readonly #transport: RepositoryTransport;

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  async reserve(file: ConnectorOutgoingFile, signal?: AbortSignal): Promise<ConnectorFileReservation> {
    // The call below is built from `data`, the parsed result, and not from `file`, so what is sent
    // is what passed the schema.
    const { success, data, error } = FileSchema.safeParse(file);
    if (!success) throw invalidArgument('Connector file reservation is invalid.', error);
    const input = {
      target_organization_id: data.organizationId,
      target_mcp_server_id: data.serverId,
      file_name: data.fileName,
      file_mime_type: data.mimeType,
      file_byte_size: data.byteSize,
      file_sha256: data.sha256,
    };
    // Reached with valid input alone; a bad file throws `invalidArgument` without a request.
    const reply = await this.#transport.rpc('reserve_connector_outgoing_file', input, signal);
    return checkedReply(ReservationSchema, reply, 'Connector file reservation is malformed.');
  }
}
