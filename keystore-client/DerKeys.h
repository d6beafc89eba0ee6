#pragma once

#include "platform/keystore/KeyStoreInterface.h"

// The text of a dictionary's key: at most 127 bytes.
using DerKey = std::string_view;

// Configuration
inline constexpr DerKey der_key_config_graceperiod = "gp";
inline constexpr DerKey der_key_config_backoff_delay = "bd";
inline constexpr DerKey der_key_config_max_unlock_attempts = "mua";
inline constexpr DerKey der_key_config_escrow_passcode_period = "epp";
inline constexpr DerKey der_key_config_escrow_token_period = "etp";
inline constexpr DerKey der_key_config_flags = "cf";
inline constexpr DerKey der_key_config_user_uuid = "uuuid";
inline constexpr DerKey der_key_config_group_uuid = "guuid";
inline constexpr DerKey der_key_config_bind_kek = "bk";
inline constexpr DerKey der_key_config_recovery_iterations = "ri";
inline constexpr DerKey der_key_config_recovery_flags = "rf";
inline constexpr DerKey der_key_config_recovery_target_iterations = "rti";
inline constexpr DerKey der_key_passcode = "p";

// Prederived keys
inline constexpr DerKey der_key_config_prederived_passcode = "pdp";
inline constexpr DerKey der_key_config_prederived_salt = "pdps";
inline constexpr DerKey der_key_config_prederived_iterations = "pdpi";
inline constexpr DerKey der_key_config_prederived_type = "pdpt";

// Device state and blob state
inline constexpr DerKey der_key_state_state = "ss";
inline constexpr DerKey der_key_state_lock_state = "sls";
inline constexpr DerKey der_key_state_backoff = "sb";
inline constexpr DerKey der_key_state_backoff_other = "sbo";
inline constexpr DerKey der_key_state_failed_attempts = "sfa";
inline constexpr DerKey der_key_state_failed_attempts_other = "sfao";
inline constexpr DerKey der_key_state_generation_state = "sgs";
inline constexpr DerKey der_key_state_assertion_set = "sas";
inline constexpr DerKey der_key_state_grace_period_enabled = "sgpe";
inline constexpr DerKey der_key_state_recovery_countdown = "srcd";
inline constexpr DerKey der_key_state_reserved = "sr";
inline constexpr DerKey der_key_type = "kt";
inline constexpr DerKey der_key_uuid = "kid";
inline constexpr DerKey der_key_id = "id";
inline constexpr DerKey der_key_flags = "f";
inline constexpr DerKey der_key_version = "kv";
inline constexpr DerKey der_key_config_capabilities = "cap";

// Peer state
inline constexpr DerKey der_key_peer_unlock_token_status = vkx::peerUnlockTokenKey;
inline constexpr DerKey der_key_peer_unwrapped_escrow_record_status = vkx::peerUnwrappedRecordKey;
inline constexpr DerKey der_key_peer_wrapped_escrow_record_status = vkx::peerWrappedRecordKey;
inline constexpr DerKey der_key_peer_flags = vkx::peerFlagsKey;

// Smartcard and secure element
inline constexpr DerKey der_key_sc_enc_sc_usk = "sesu";
inline constexpr DerKey der_key_sc_auth_eph_pub = "saep";
inline constexpr DerKey der_key_sc_auth_mode = "sam";
inline constexpr DerKey der_key_sc_auth_version = "sav";
inline constexpr DerKey der_key_config_se_reset_token = "sert";
inline constexpr DerKey der_key_config_se_slot = "ses";
