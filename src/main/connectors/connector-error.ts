/** A failure whose sentence is safe to show: the registry hands it to the model as it is. */
export class ConnectorError extends Error {
  override name = 'ConnectorError'
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

export class ConnectorApprovalRequiredError extends ConnectorError {
  override name = 'ConnectorApprovalRequiredError'

  constructor(operation: string) {
    super('CONNECTOR_APPROVAL_REQUIRED', `Connector write "${operation}" requires explicit approval.`)
  }
}

export class ConnectorUnavailableError extends ConnectorError {
  override name = 'ConnectorUnavailableError'

  constructor(connectorId: string, reason: string) {
    super('CONNECTOR_UNAVAILABLE', `${connectorId} is unavailable: ${reason}`)
  }
}
