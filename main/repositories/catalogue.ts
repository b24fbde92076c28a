import * as connectors from './catalogue/connectors.ts';
import * as models from './catalogue/models.ts';
import { operationsOver, type RepositoryTransport } from './shared/transport.ts';

export type * from './catalogue/connectors.ts';
export type * from './catalogue/models.ts';
export type { McpServer } from './mappers/catalogue.ts';

/** The organization's model providers, models and connectors. */
export class CatalogRepository {
  readonly #transport: RepositoryTransport;
  readonly #on = operationsOver(() => this.#transport);

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  readonly listModelOverrides = this.#on(models.listModelOverrides);
  readonly saveModelOverrides = this.#on(models.saveModelOverrides);
  readonly listProviders = this.#on(models.listProviders);
  readonly createProvider = this.#on(models.createProvider);
  readonly updateProvider = this.#on(models.updateProvider);
  readonly disableProvider = this.#on(models.disableProvider);
  readonly discardProviderSetup = this.#on(models.discardProviderSetup);
  readonly setProviderCostCeiling = this.#on(models.setProviderCostCeiling);
  readonly listModels = this.#on(models.listModels);
  readonly createModel = this.#on(models.createModel);
  readonly updateModel = this.#on(models.updateModel);
  readonly disableModel = this.#on(models.disableModel);
  readonly listMcpServers = this.#on(connectors.listMcpServers);
  readonly getCustomMcpServer = this.#on(connectors.getCustomMcpServer);
  readonly getApiConnector = this.#on(connectors.getApiConnector);
  readonly createMcpServer = this.#on(connectors.createMcpServer);
  readonly updateMcpServer = this.#on(connectors.updateMcpServer);
  readonly saveConnectorDraft = this.#on(connectors.saveConnectorDraft);
  readonly checkConnectorDraft = this.#on(connectors.checkConnectorDraft);
  readonly activateConnectorDraft = this.#on(connectors.activateConnectorDraft);
  readonly deleteCustomConnector = this.#on(connectors.deleteCustomConnector);
  readonly setConnectorArchived = this.#on(connectors.setConnectorArchived);
  readonly setMcpServerExecutionLocation = this.#on(connectors.setMcpServerExecutionLocation);
}
