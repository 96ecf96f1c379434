#pragma once

class CUser;

// The service asks for the client's logs with the account flag k_EAccountFlagsPendingLogRequestActive. This starts the job
// that answers: it hands the folder "logs" to cloud storage, asks for an upload, tells the service and clears the flag.
void StartSendLogsJob( CUser &user );
